/** What an error of sending means for the operation. */
import { HTTPError, MatrixError, safeGetRetryAfterMs } from "matrix-js-sdk";
import { EventTooLargeError, type SyncStateName } from "#entities/chat/matrix/index";
import { EncryptionUnavailableError, ConsentMissingError, RoomUnknownError } from "./chooseCrypto";

export const NOT_CONNECTED_MS = 1000;
/** Missing keys, and the user's answer, wake the room when they arrive; this is for the case that nobody tells. */
const MISSING_KEYS_MS = 30_000;
/** When the server does not say how long. */
const RATE_LIMIT_MS = 1000;

/** The server has understood and said no: asking again would only keep up what isn't so. */
export const isRefusal = (error: unknown) =>
  error instanceof MatrixError && [400, 403, 404, 415].includes(error.httpStatus ?? 0) && !error.isRateLimitError();

/** Something on the way to the home server takes no files of that size. */
export class FileRefusedError extends Error {}

export const isRefusedForSize = (error: unknown) =>
  error instanceof EventTooLargeError ||
  error instanceof FileRefusedError ||
  (error instanceof HTTPError && error.httpStatus === 413);

/** How long to wait when nothing is wrong with the operation itself: that uses up none of its tries. */
export function transientRetryDelay(error: unknown, syncState: SyncStateName | null): number | undefined {
  if (error instanceof EncryptionUnavailableError || error instanceof ConsentMissingError) return MISSING_KEYS_MS;
  if (error instanceof RoomUnknownError && syncState !== "SYNCING") return NOT_CONNECTED_MS;
  const isTooFast = error instanceof MatrixError && error.isRateLimitError();
  return isTooFast ? safeGetRetryAfterMs(error, RATE_LIMIT_MS) || RATE_LIMIT_MS : undefined;
}
