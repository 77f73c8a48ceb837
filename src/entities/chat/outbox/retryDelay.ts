const MAX_MS = 30_000;
const MAX_JITTER_MS = 5000;

/** How long to wait after the nth failure: 2, 4, 8, 16 s, and some more so that not all devices come at once. */
export function retryDelay(failures: number, random = Math.random()): number {
  const base = Math.min(1000 * 2 ** failures, MAX_MS);
  return base + random * Math.min(base / 2, MAX_JITTER_MS);
}
