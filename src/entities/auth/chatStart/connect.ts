import { sleep, withTimeout } from "#shared/lib/async/timeout";

const ATTEMPTS = 3;
const ATTEMPT_TIMEOUT_MS = 45_000;
const FIRST_PAUSE_MS = 1000;

export interface ConnectOptions {
  /** No further attempt is made once it is aborted. */
  signal?: AbortSignal;
  /** Resolves when the running attempt shall give way to the next one. */
  givesUp?(): Promise<void>;
  onAttempt?(attempt: number, max: number): void;
  onAttemptFail?(attempt: number, error: Error): void;
}

interface Connectable {
  init(): Promise<unknown>;
  isReady(): boolean;
  readonly error: string | false | null;
  /** The server wants no further attempt now. */
  readonly refusal?: Error;
}

export interface ConnectResult {
  ready: boolean;
  lastError: Error | null;
}

/** Connects the client service, with a growing pause between attempts. An attempt that timed out is not stopped. */
export async function connectMatrixWithRetry(
  service: Connectable,
  options: ConnectOptions = {},
): Promise<ConnectResult> {
  let lastError: Error | null = null;

  for (let attempt = 1; attempt <= ATTEMPTS && !options.signal?.aborted; attempt++) {
    options.onAttempt?.(attempt, ATTEMPTS);
    let isGivenUp = false;
    const givingUp = options.givesUp?.().then(() => void (isGivenUp = true));
    const connecting = Promise.race([service.init(), ...(givingUp ? [givingUp] : [])]);
    try {
      await withTimeout(connecting, ATTEMPT_TIMEOUT_MS, `Matrix server connection (attempt ${attempt}/${ATTEMPTS})`);
      if (service.isReady() && !isGivenUp) return { ready: true, lastError: null };
      lastError = service.refusal ?? new Error(service.error || "Matrix service not ready after init()");
    } catch (error) {
      lastError = error instanceof Error ? error : new Error(String(error));
    }
    options.onAttemptFail?.(attempt, lastError);
    if (service.refusal) return { ready: false, lastError };
    if (attempt < ATTEMPTS && !isGivenUp) await sleep(FIRST_PAUSE_MS * attempt);
  }
  return { ready: false, lastError };
}
