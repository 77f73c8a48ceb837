const MAX_DELAY_MS = 30_000;
const MAX_JITTER_MS = 5000;

/** The delay after the nth failure: 2, 4, 8, 16 s, with jitter, so that not all devices retry at the same time. */
export function retryDelay(failures: number, random = Math.random()): number {
  const base = Math.min(1000 * 2 ** failures, MAX_DELAY_MS);
  return base + random * Math.min(base / 2, MAX_JITTER_MS);
}
