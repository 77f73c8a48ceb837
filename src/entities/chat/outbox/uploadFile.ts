import { ConnectionError } from "matrix-js-sdk";
import type { Attachment, ChatDatabase } from "#entities/chat/db/index";
import type { MatrixClientService } from "#entities/chat/matrix/index";
import { throttleUploadProgress } from "#entities/chat/media/index";
import { withTimeout } from "#shared/lib/async/timeout";
import type { RoomCrypto } from "./chooseCrypto";
import { FileRefusedError } from "./sendFailures";

/** Larger files are not sent. The home server's limit may be lower. */
export const MAX_FILE_SIZE_BYTES = 100 * 1024 ** 2;
const UPLOAD_RETRY_DELAYS_MS = [500, 1500, 4000];
/** In bytes. No proxy refuses smaller files. */
const MIN_PROXY_LIMIT = 1_000_000;
const ENCRYPT_TIMEOUT_MS = 30_000;

export type UploadedAttachment = Attachment & { remoteUrl: string };

const cancelled = () => new DOMException("Upload cancelled", "AbortError");

function checkNotCancelled(signal: AbortSignal): void {
  if (signal.aborted) throw cancelled();
}

/**
 * Encrypts and uploads the file, and stores the result, so that a later failure does not repeat the upload. Pictures are sent
 * unchanged.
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
  const encrypted =
    crypto && (await withTimeout(crypto.encryptFile(attachment.localBlob), ENCRYPT_TIMEOUT_MS, "Media encrypt"));
  const encryptionSecrets = encrypted?.secrets;
  await db.attachments.update(id!, { status: "uploading" });

  const onProgress = throttleUploadProgress(onPercent);
  const url = await uploadWithRetries(service, encrypted?.file ?? attachment.localBlob, signal, onProgress);
  // URL and keys together, since another tab may have uploaded the file with different keys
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
      const isConnectionError = error instanceof ConnectionError || (error as Error).name === "AbortError";
      if (!isConnectionError && isFileRefused(error)) throw error;
      if (attempt >= UPLOAD_RETRY_DELAYS_MS.length)
        throw isConnectionError && (await isRefusedByProxy(service, file)) ? new FileRefusedError() : error;
      await abortableDelay(UPLOAD_RETRY_DELAYS_MS[attempt], signal);
    }
  }
}

/**
 * Whether a proxy before the home server has refused the file because of its size. The browser hides such a response, and
 * reports a connection error. But if the home server can be reached, the connection works.
 */
async function isRefusedByProxy(service: MatrixClientService, { size }: Blob): Promise<boolean> {
  if (size < MIN_PROXY_LIMIT) return false;
  return await service.getUploadLimit().then(
    () => true,
    () => false,
  );
}

/** Whether the server will never accept this file. */
function isFileRefused(error: unknown): boolean {
  const { httpStatus, message = String(error) } = error as { httpStatus?: number; message?: string };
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
