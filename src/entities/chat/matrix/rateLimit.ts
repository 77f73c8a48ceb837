import { ConnectionError, HTTPError, safeGetRetryAfterMs } from "matrix-js-sdk";
import { sleep } from "#shared/lib/async/timeout";

const PAUSE_MS = 5000;
/** Who has to wait longer for a group or an invitation is told that it did not work. */
const UNTOLD_WAIT_MS = 20_000;

/** How long to wait before the same request can succeed; undefined when the server has understood and said no. */
export function retryDelayOf(error: unknown, usual = PAUSE_MS): number | undefined {
  if (error instanceof ConnectionError) return usual;
  if (!(error instanceof HTTPError)) return undefined;
  if (error.isRateLimitError()) return safeGetRetryAfterMs(error, usual) || usual;
  return (error.httpStatus ?? 0) >= 500 ? usual : undefined;
}

/**
 * For work of many requests: repeats one for as long as the server wants us to wait or can't be reached. Fails when it wants
 * a longer pause than `longest`.
 */
export async function retryWhileUnavailable<T>(
  request: () => Promise<T>,
  signal?: AbortSignal,
  longest = Infinity,
): Promise<T> {
  for (;;) {
    signal?.throwIfAborted();
    try {
      return await request();
    } catch (error) {
      const pause = retryDelayOf(error);
      if (pause === undefined || pause > longest) throw error;
      await sleep(pause, signal);
    }
  }
}

/**
 * Servers take so many changes a minute from each account, and what waits to be sent may use them all up: what somebody
 * does meanwhile takes a little longer then, and does not fail. Messages may still be withdrawn while they wait, so the
 * outbox does that itself; and that somebody is typing holds for the moment only.
 */
export async function fetchWhenAllowed(
  ask: typeof fetch,
  input: URL | RequestInfo,
  init?: RequestInit,
): Promise<Response> {
  for (const giveUpAt = Date.now() + UNTOLD_WAIT_MS; ;) {
    const response = await ask(input, init);
    if (response.status !== 429 || /\/rooms\/[^/]+\/(send|typing)\//.test(String(input))) return response;
    const answer = (await response
      .clone()
      .json()
      .catch(() => null)) as { retry_after_ms?: unknown } | null;
    const pause = Number(answer?.retry_after_ms);
    if (!(pause > 0) || Date.now() + pause > giveUpAt) return response;
    await sleep(pause, init?.signal ?? undefined);
  }
}
