/** Classifies errors of operations. */
import { HTTPError, MatrixError } from "matrix-js-sdk";
import { EventTooLargeError, retryDelayOf, type SyncStateName } from "#entities/chat/matrix/index";
import { EncryptionUnavailableError, ConsentMissingError, RoomUnknownError } from "./chooseCrypto";

export const NOT_CONNECTED_RETRY_MS = 1000;
/** Normally the room is retried as soon as its keys or the user's answer arrive. */
const MISSING_KEYS_RETRY_MS = 30_000;
/** For a server that does not say how long to wait. */
const RATE_LIMIT_RETRY_MS = 1000;

/** Whether the server has refused the request, so that a retry is useless. */
export const isRefusal = (error: unknown) =>
  error instanceof MatrixError && [400, 403, 404, 415].includes(error.httpStatus ?? 0) && !error.isRateLimitError();

/** A proxy before the home server does not accept files of this size. */
export class FileRefusedError extends Error {}

export const isRefusedForSize = (error: unknown) =>
  error instanceof EventTooLargeError ||
  error instanceof FileRefusedError ||
  (error instanceof HTTPError && error.httpStatus === 413);

/** The delay after a transient error, which does not count as a retry. Undefined for other errors. */
export function transientRetryDelay(error: unknown, syncState: SyncStateName | null): number | undefined {
  if (error instanceof EncryptionUnavailableError || error instanceof ConsentMissingError) return MISSING_KEYS_RETRY_MS;
  if (error instanceof RoomUnknownError && syncState !== "SYNCING") return NOT_CONNECTED_RETRY_MS;
  const isRateLimited = error instanceof MatrixError && error.isRateLimitError();
  return isRateLimited ? retryDelayOf(error, RATE_LIMIT_RETRY_MS) : undefined;
}
