import { ConnectionError } from "matrix-js-sdk";
import type { Attachment, ChatDatabase } from "#entities/chat/db/index";
import type { MatrixClientService } from "#entities/chat/matrix/index";
import { throttleUploadProgress } from "#entities/chat/media/index";
import { withTimeout } from "#shared/lib/async/timeout";
import type { RoomCrypto } from "./chooseCrypto";
import { FileRefusedError } from "./sendFailures";

/** No larger file is sent. The home server may take less. */
export const MAX_FILE_BYTES = 100 * 1024 ** 2;
const UPLOAD_RETRY_DELAYS_MS = [500, 1500, 4000];
/** In bytes; no proxy refuses less. */
const MIN_LIMIT = 1_000_000;
const ENCRYPT_TIMEOUT_MS = 30_000;

export type UploadedAttachment = Attachment & { remoteUrl: string };

const cancelled = () => new DOMException("Upload cancelled", "AbortError");

function checkNotCancelled(signal: AbortSignal): void {
  if (signal.aborted) throw cancelled();
}

/**
 * Encrypts and uploads the file, and keeps the result, so that a later failure does not repeat it. Pictures leave as they
 * were picked, neither smaller nor compressed anew.
 */
export async function uploadAttachment(
  { db, service }: { db: ChatDatabase; service: MatrixClientService },
  attachment: Attachment,
  crypto: RoomCrypto | null,
  controller: AbortController,
  onPercent: (percent: number) => void,
): Promise<UploadedAttachment> {
  const { signal } = controller;
  const { id, remoteUrl } = attachment;
  if (attachment.status === "uploaded" && remoteUrl) return { ...attachment, remoteUrl };
  checkNotCancelled(signal);
  const sealed =
    crypto && (await withTimeout(crypto.encryptFile(attachment.localBlob), ENCRYPT_TIMEOUT_MS, "Media encrypt"));
  const encryptionSecrets = sealed?.secrets;
  await db.attachments.update(id!, { status: "uploading" });

  const onProgress = throttleUploadProgress(onPercent);
  const url = await uploadWithRetries(service, sealed?.file ?? attachment.localBlob, signal, onProgress);
  // both at once: another tab may have uploaded the file too, under keys of its own
  await db.attachments.update(id!, { status: "uploaded", remoteUrl: url, encryptionSecrets });
  checkNotCancelled(signal);
  return { ...attachment, encryptionSecrets, remoteUrl: url };
}

async function uploadWithRetries(
  service: MatrixClientService,
  file: Blob,
  signal: AbortSignal,
  onProgress: (progress: { loaded: number; total: number }) => void,
): Promise<string> {
  for (let attempt = 0; ; attempt++) {
    checkNotCancelled(signal);
    try {
      return await service.uploadContent(file, onProgress, signal);
    } catch (error) {
      if (signal.aborted) throw cancelled();
      const isCutOff = error instanceof ConnectionError || (error as Error).name === "AbortError";
      if (!isCutOff && isNonRetryableUploadError(error)) throw error;
      if (attempt >= UPLOAD_RETRY_DELAYS_MS.length)
        throw isCutOff && (await isRefusedUnheard(service, file)) ? new FileRefusedError() : error;
      await abortableDelay(UPLOAD_RETRY_DELAYS_MS[attempt], signal);
    }
  }
}

/**
 * Whether a proxy before the home server has a limit of its own: the browser keeps such an answer to itself, and it looks as
 * if there were no connection.
 */
async function isRefusedUnheard(service: MatrixClientService, { size }: Blob): Promise<boolean> {
  if (size < MIN_LIMIT) return false;
  return await service.getUploadLimit().then(
    () => true,
    () => false,
  );
}

/** The server will not take this file from us, however often it is asked. */
function isNonRetryableUploadError(error: unknown): boolean {
  const {
    name,
    httpStatus,
    message = String(error),
  } = error as { name?: string; httpStatus?: number; message?: string };
  if (name === "AbortError") return true;
  if (httpStatus) return [401, 403, 413, 415].includes(httpStatus);
  return /(^|\s|status\s*)(413|415|401|403)\b|too large/i.test(message);
}

function abortableDelay(ms: number, signal: AbortSignal): Promise<void> {
  return new Promise((resolve, reject) => {
    const timer = setTimeout(resolve, ms);
    signal.addEventListener("abort", () => {
      clearTimeout(timer);
      reject(cancelled());
    });
  });
}
