import { fetchMedia, mediaRequest, nativeDownload, type NativeDownload } from "#entities/chat/matrix/index";
import { FileError, type FileErrorKind } from "./fileError";

/** A download fails only when no data arrives for this long, however slow it is. */
const STALL_TIMEOUT_MS = 30_000;
/** The phone's shell only reports whole percents, and Tor is slow. */
const NATIVE_STALL_TIMEOUT_MS = 120_000;
const FINAL_STATUSES = [400, 403, 404, 410, 415];

export interface DownloadOptions {
  /** The chain address of the account whose token is used. */
  account: string;
  signal: AbortSignal;
  /** The size given in the message, for the progress if the server does not send it. */
  size: number;
  /** The type given in the message. */
  type: string;
  onPercent(percent: number): void;
}

export async function download(url: string, options: DownloadOptions): Promise<Blob> {
  const native = nativeDownload();
  const stall = new AbortController();
  let timer: ReturnType<typeof setTimeout> | undefined;
  const restartStallTimer = () => {
    clearTimeout(timer);
    timer = setTimeout(() => stall.abort(), native ? NATIVE_STALL_TIMEOUT_MS : STALL_TIMEOUT_MS);
  };
  restartStallTimer();
  const signal = AbortSignal.any([options.signal, stall.signal]);
  const downloading = native
    ? downloadByPhone(native, url, options, restartStallTimer)
    : downloadHere(url, options, signal, restartStallTimer);
  try {
    return await Promise.race([downloading, whenAborted(signal)]);
  } catch (error) {
    options.signal.throwIfAborted();
    if (error instanceof FileError) throw error;
    throw new FileError("network", stall.signal.aborted ? "Download stalled" : "Download failed", { cause: error });
  } finally {
    clearTimeout(timer);
  }
}

const whenAborted = (signal: AbortSignal) =>
  new Promise<never>((_, reject) => {
    if (signal.aborted) reject(signal.reason);
    signal.addEventListener("abort", () => reject(signal.reason), { once: true });
  });

/** The shell's download can't be cancelled. `download` just stops waiting for it. */
async function downloadByPhone(
  native: NativeDownload,
  url: string,
  { account, onPercent }: DownloadOptions,
  onProgress: () => void,
): Promise<Blob> {
  const handlePercent = (percent: number) => {
    onProgress();
    onPercent(Math.min(percent, 99));
  };
  try {
    return await native.download(await mediaRequest(url, account), handlePercent);
  } catch (error) {
    // the shell reports the status only in the text of its error
    const [status] = /\b(?:403|404|410|415)\b/.exec(String(error)) ?? [];
    throw status ? statusError(Number(status)) : error;
  }
}

async function downloadHere(
  url: string,
  options: DownloadOptions,
  signal: AbortSignal,
  onBytes: () => void,
): Promise<Blob> {
  const response = await fetchMedia(url, options.account, signal);
  if (!response.ok) throw statusError(response.status);
  if (isWebPage(response.headers.get("Content-Type")) && !isWebPage(options.type))
    throw new FileError("network", "The network has returned a web page, such as a login page");
  if (!response.body) return await response.blob();
  return await new Response(response.body.pipeThrough(countBytes(response, options, onBytes))).blob();
}

const isWebPage = (type: string | null) => !!type?.startsWith("text/html");

/** A 401 is retried: the chat client renews its token meanwhile. */
function statusError(status: number): FileError {
  let kind: FileErrorKind = "unknown";
  if (status === 404 || status === 410) kind = "missing";
  else if (status >= 500 || status === 401) kind = "network";
  return new FileError(kind, `Download failed: ${status}`, { isFinal: FINAL_STATUSES.includes(status) });
}

function countBytes(response: Response, { size, onPercent }: DownloadOptions, onBytes: () => void) {
  const total = Number(response.headers.get("Content-Length")) || size;
  let received = 0;
  return new TransformStream<Uint8Array<ArrayBuffer>, Uint8Array<ArrayBuffer>>({
    transform(chunk, controller) {
      received += chunk.byteLength;
      onBytes();
      if (total) onPercent(Math.min(Math.floor((received / total) * 100), 99));
      controller.enqueue(chunk);
    },
  });
}
