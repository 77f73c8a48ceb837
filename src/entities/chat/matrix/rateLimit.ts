import { ConnectionError, HTTPError, safeGetRetryAfterMs } from "matrix-js-sdk";
import { sleep } from "#shared/lib/async/timeout";

const RETRY_DELAY_MS = 5000;
/** Requests that would have to wait longer fail, so that the user learns of it. */
const MAX_WAIT_MS = 20_000;

/** How long to wait before the same request can succeed; undefined when the server has refused it for good. */
export function retryDelayOf(error: unknown, defaultDelay = RETRY_DELAY_MS): number | undefined {
  if (error instanceof ConnectionError) return defaultDelay;
  if (!(error instanceof HTTPError)) return undefined;
  if (error.isRateLimitError()) {
    const delay = safeGetRetryAfterMs(error, defaultDelay);
    return delay > 0 ? delay : defaultDelay; // the device's clock may have passed the time that the response names
  }
  return (error.httpStatus ?? 0) >= 500 ? defaultDelay : undefined;
}

/**
 * Repeats a request while the server limits the rate or can't be reached. Fails when the server demands a longer delay
 * than `maxDelay`.
 */
export async function retryWhileUnavailable<T>(
  request: () => Promise<T>,
  signal?: AbortSignal,
  maxDelay = Infinity,
): Promise<T> {
  for (;;) {
    signal?.throwIfAborted();
    try {
      return await request();
    } catch (error) {
      const delay = retryDelayOf(error);
      if (delay === undefined || delay > maxDelay) throw error;
      await sleep(delay, signal);
    }
  }
}

/**
 * Retries a request that the server's rate limit has refused. Queued messages may use up that limit, and other changes
 * by the user should not fail because of them. Messages are left out, since the outbox retries them itself and the user
 * can still withdraw them meanwhile, and typing notices, since they would be outdated.
 */
export async function fetchWithRateLimit(
  send: typeof fetch,
  input: URL | RequestInfo,
  init?: RequestInit,
): Promise<Response> {
  const deadline = Date.now() + MAX_WAIT_MS;
  for (;;) {
    const response = await send(input, init);
    if (response.status !== 429 || /\/rooms\/[^/]+\/(send|typing)\//.test(String(input))) return response;
    const body = (await response
      .clone()
      .json()
      .catch(() => null)) as { retry_after_ms?: unknown } | null;
    const delay = Number(body?.retry_after_ms);
    if (!(delay > 0) || Date.now() + delay > deadline) return response;
    await sleep(delay, init?.signal ?? undefined);
  }
}
