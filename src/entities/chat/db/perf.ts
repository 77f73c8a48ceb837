/** Measures work that must not block the page. */
const SLOW_MS = 16;

export function perfMark(name: string): void {
  performance.clearMarks(`perf:${name}`); // otherwise the browser keeps all marks
  performance.mark(`perf:${name}`);
}

/** Returns the milliseconds between two marks, or 0 if one is missing. Logs slow work. */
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
