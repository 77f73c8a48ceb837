import { fetchMedia, mediaRequest, nativeDownload, type NativeDownload } from "#entities/chat/matrix/index";
import { FileError } from "./fileError";

/** However slow the line is: a download ends only when nothing comes any more. */
const STALL_MS = 30_000;
/** The phone tells of whole percents only, and Tor is slow. */
const NATIVE_STALL_MS = 120_000;
const FINAL_STATUSES = [400, 403, 404, 410, 415];

export interface DownloadOptions {
  /** In whose name a home server is asked. */
  account: string;
  signal: AbortSignal;
  /** As the message says: for the progress, when the server does not tell. */
  size: number;
  /** As the message says. */
  type: string;
  onPercent(percent: number): void;
}

export async function download(url: string, options: DownloadOptions): Promise<Blob> {
  const native = nativeDownload();
  const stall = new AbortController();
  let timer: ReturnType<typeof setTimeout> | undefined;
  const noteProgress = () => {
    clearTimeout(timer);
    timer = setTimeout(() => stall.abort(), native ? NATIVE_STALL_MS : STALL_MS);
  };
  noteProgress();
  const signal = AbortSignal.any([options.signal, stall.signal]);
  const way = native
    ? downloadByPhone(native, url, options, noteProgress)
    : downloadHere(url, options, signal, noteProgress);
  try {
    return await Promise.race([way, whenAborted(signal)]);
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

/** What the phone has begun can't be stopped, but nobody has to wait for it. */
async function downloadByPhone(
  native: NativeDownload,
  url: string,
  { account, onPercent }: DownloadOptions,
  onProgress: () => void,
): Promise<Blob> {
  const notePercent = (percent: number) => {
    onProgress();
    onPercent(Math.min(percent, 99));
  };
  try {
    return await native.download(await mediaRequest(url, account), notePercent);
  } catch (error) {
    const [status] = /\b(?:403|404|410|415)\b/.exec(String(error)) ?? []; // it has no other place for it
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
  if (isPage(response.headers.get("Content-Type")) && !isPage(options.type))
    throw new FileError("network", "The network has answered with a page of its own");
  if (!response.body) return await response.blob();
  return await new Response(response.body.pipeThrough(countBytes(response, options, onBytes))).blob();
}

const isPage = (type: string | null) => !!type?.startsWith("text/html");

/** A refused token is renewed by the chat's connection while we try again. */
function statusError(status: number): FileError {
  const isMissing = status === 404 || status === 410;
  const kind = isMissing ? "missing" : status >= 500 || status === 401 ? "network" : "unknown";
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
