import { sleep as pause, withTimeout } from "#shared/lib/timeout";

export interface ConnectOptions {
  attemptTimeoutMs?: number;
  maxAttempts?: number;
  baseDelayMs?: number;
  maxDelayMs?: number;
  /** No further attempt is made once it is aborted. */
  signal?: AbortSignal;
  sleep?(ms: number): Promise<void>;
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
  attempts: number;
  lastError: Error | null;
}

/** Connects the client service, with a growing pause between attempts. An attempt that timed out is not stopped. */
export async function connectMatrixWithRetry(
  service: Connectable,
  options: ConnectOptions = {},
): Promise<ConnectResult> {
  const { attemptTimeoutMs = 45_000, baseDelayMs = 1000, maxDelayMs = 30_000, sleep = pause } = options;
  const max = Math.max(1, options.maxAttempts ?? 3);
  let lastError: Error | null = null;

  for (let attempt = 1; attempt <= max && !options.signal?.aborted; attempt++) {
    options.onAttempt?.(attempt, max);
    let isGivenUp = false;
    const givingUp = options.givesUp?.().then(() => void (isGivenUp = true));
    const connecting = Promise.race([service.init(), ...(givingUp ? [givingUp] : [])]);
    try {
      await withTimeout(connecting, attemptTimeoutMs, `Matrix server connection (attempt ${attempt}/${max})`);
      if (service.isReady() && !isGivenUp) return { ready: true, attempts: attempt, lastError: null };
      lastError = service.refusal ?? new Error(service.error || "Matrix service not ready after init()");
    } catch (error) {
      lastError = error instanceof Error ? error : new Error(String(error));
    }
    options.onAttemptFail?.(attempt, lastError);
    if (service.refusal) return { ready: false, attempts: attempt, lastError };
    if (attempt < max && !isGivenUp) await sleep(Math.min(baseDelayMs * 2 ** (attempt - 1), maxDelayMs));
  }
  return { ready: false, attempts: max, lastError };
}
