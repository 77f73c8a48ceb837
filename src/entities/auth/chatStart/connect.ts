import { sleep, withTimeout } from "#shared/lib/async/timeout";

const MAX_ATTEMPTS = 3;
const ATTEMPT_TIMEOUT_MS = 45_000;
const FIRST_RETRY_MS = 1000;

export interface ConnectOptions {
  /** No further attempt is made once it is aborted. */
  signal?: AbortSignal;
  /** Resolves when the next attempt should replace the running one. */
  waitForRetry?(): Promise<void>;
  onAttempt?(attempt: number, max: number): void;
  onAttemptFail?(attempt: number, error: Error): void;
}

interface Connectable {
  init(): Promise<unknown>;
  isReady(): boolean;
  readonly error: string | false | null;
  /** The server has refused the sign-in: no attempt follows. */
  readonly refusal?: Error;
}

export interface ConnectResult {
  ready: boolean;
  lastError: Error | null;
}

/** Connects the client service, with a growing delay between attempts. An attempt that timed out is not stopped. */
export async function connectMatrixWithRetry(
  service: Connectable,
  options: ConnectOptions = {},
): Promise<ConnectResult> {
  let lastError: Error | null = null;

  for (let attempt = 1; attempt <= MAX_ATTEMPTS && !options.signal?.aborted; attempt++) {
    options.onAttempt?.(attempt, MAX_ATTEMPTS);
    let isReplaced = false;
    const retry = options.waitForRetry?.().then(() => void (isReplaced = true));
    const connecting = Promise.race([service.init(), ...(retry ? [retry] : [])]);
    try {
      await withTimeout(
        connecting,
        ATTEMPT_TIMEOUT_MS,
        `Matrix server connection (attempt ${attempt}/${MAX_ATTEMPTS})`,
      );
      if (service.isReady() && !isReplaced) return { ready: true, lastError: null };
      lastError = service.refusal ?? new Error(service.error || "Matrix service not ready after init()");
    } catch (error) {
      lastError = error instanceof Error ? error : new Error(String(error));
    }
    options.onAttemptFail?.(attempt, lastError);
    if (service.refusal) return { ready: false, lastError };
    if (attempt < MAX_ATTEMPTS && !isReplaced) await sleep(FIRST_RETRY_MS * attempt);
  }
  return { ready: false, lastError };
}
