import { ConnectionError, HTTPError, safeGetRetryAfterMs } from "matrix-js-sdk";
import { sleep } from "#shared/lib/timeout";

const PAUSE_MS = 5000;

/** How long to wait before the same request can succeed; undefined when the server has understood and said no. */
export function pauseAfter(error: unknown, usual = PAUSE_MS): number | undefined {
  if (error instanceof ConnectionError) return usual;
  if (!(error instanceof HTTPError)) return undefined;
  if (error.isRateLimitError()) return safeGetRetryAfterMs(error, usual) || usual;
  return (error.httpStatus ?? 0) >= 500 ? usual : undefined;
}

/** For work of many requests: repeats one for as long as the server wants us to wait or can't be reached. */
export async function patiently<T>(request: () => Promise<T>, signal?: AbortSignal): Promise<T> {
  for (;;) {
    signal?.throwIfAborted();
    try {
      return await request();
    } catch (error) {
      const pause = pauseAfter(error);
      if (pause === undefined) throw error;
      await sleep(pause, signal);
    }
  }
}
