/** Timings of work that must not hold up the page. */
const SLOW_MS = 16;

export function perfMark(name: string): void {
  performance.clearMarks(`perf:${name}`); // the browser keeps every mark otherwise
  performance.mark(`perf:${name}`);
}

/** Milliseconds between two marks, 0 when one is missing. A slow one is logged. */
export function perfMeasure(name: string, startName: string, endName: string): number {
  try {
    const { duration } = performance.measure(`perf:${name}`, `perf:${startName}`, `perf:${endName}`);
    performance.clearMeasures(`perf:${name}`);
    if (duration > SLOW_MS) console.warn(`[PERF] ${name}: ${duration.toFixed(1)}ms`);
    return duration;
  } catch {
    return 0;
  }
}
