import { nativeDownload } from "#entities/chat/matrix/index";
import { FileError } from "./fileError";

/** However slow the line is: a download ends only when nothing comes any more. */
const STALL_MS = 30_000;
const FINAL_STATUSES = [400, 401, 403, 404, 410, 415];

export interface DownloadOptions {
  signal: AbortSignal;
  /** As the message says: for the progress, when the server does not tell. */
  size: number;
  maxSize?: number;
  onPercent(percent: number): void;
}

export async function download(url: string, options: DownloadOptions): Promise<Blob> {
  const native = nativeDownload();
  if (native) return await native.download(url);

  const stall = new AbortController();
  let timer: ReturnType<typeof setTimeout> | undefined;
  const noteProgress = () => {
    clearTimeout(timer);
    timer = setTimeout(() => stall.abort(), STALL_MS);
  };
  noteProgress();
  try {
    const response = await fetch(url, { signal: AbortSignal.any([options.signal, stall.signal]) });
    if (!response.ok) throw statusError(response.status);
    if (!response.body) return await response.blob();
    return await new Response(response.body.pipeThrough(countBytes(response, options, noteProgress))).blob();
  } catch (error) {
    options.signal.throwIfAborted();
    if (error instanceof FileError) throw error;
    throw new FileError("network", stall.signal.aborted ? "Download stalled" : "Download failed", { cause: error });
  } finally {
    clearTimeout(timer);
  }
}

function statusError(status: number): FileError {
  const kind = status === 404 || status === 410 ? "missing" : status >= 500 ? "network" : "unknown";
  return new FileError(kind, `Download failed: ${status}`, { isFinal: FINAL_STATUSES.includes(status) });
}

function countBytes(response: Response, { size, maxSize = Infinity, onPercent }: DownloadOptions, onBytes: () => void) {
  const total = Number(response.headers.get("Content-Length")) || size;
  let received = 0;
  return new TransformStream<Uint8Array<ArrayBuffer>, Uint8Array<ArrayBuffer>>({
    transform(chunk, controller) {
      received += chunk.byteLength;
      if (received > maxSize) throw new FileError("unknown", "File too large", { isFinal: true });
      onBytes();
      if (total) onPercent(Math.min(Math.floor((received / total) * 100), 99));
      controller.enqueue(chunk);
    },
  });
}
