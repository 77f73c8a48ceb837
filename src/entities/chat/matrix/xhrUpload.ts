/**
 * Replaces the library's upload, which fails after 30 s without progress. The system of a phone buffers up to a
 * megabyte at once, and the browser reports no further progress until that is sent, which takes longer on a slow
 * connection.
 */
import { ConnectionError, MediaPrefix, parseErrorResponse, type MatrixClient } from "matrix-js-sdk";
import { onNetworkChange } from "#shared/lib/page/connectivity";
import type { UploadProgress } from "./types";

const STALL_TIMEOUT_MS = 30_000;
const MAX_BUFFERED_BYTES = 1_000_000;
/** The speed to which mobile carriers throttle a connection. */
const MIN_BYTES_PER_MS = 4;

export async function uploadWithXhr(
  { http }: MatrixClient,
  file: Blob,
  onProgress?: (progress: UploadProgress) => void,
  signal?: AbortSignal,
): Promise<{ content_uri: string }> {
  signal?.throwIfAborted();
  const request = new XMLHttpRequest();
  const abort = () => request.abort();
  const ended = new Promise((resolve) => (request.onloadend = resolve));
  let stallTimer: ReturnType<typeof setTimeout>;
  function restartStallTimer(bufferedBytes = 0): void {
    clearTimeout(stallTimer);
    stallTimer = setTimeout(abort, STALL_TIMEOUT_MS + bufferedBytes / MIN_BYTES_PER_MS);
  }
  restartStallTimer();
  request.upload.onprogress = ({ loaded, total }) => {
    restartStallTimer(Math.min(loaded, MAX_BUFFERED_BYTES));
    onProgress?.({ loaded, total });
  };
  // bytes that were buffered for an earlier connection never arrive, so no time is added for them
  const stopWatchingNetwork = onNetworkChange(({ connected, previousConnected, type, previousType }) => {
    // the type also becomes unknown when the same connection gets slower
    const isReplaced = connected && type !== "unknown" && previousType !== "unknown";
    if (!previousConnected || isReplaced) restartStallTimer();
  });
  request.open("POST", http.getUrl("/upload", undefined, MediaPrefix.V3));
  request.setRequestHeader("Authorization", `Bearer ${http.opts.accessToken}`);
  request.setRequestHeader("Content-Type", file.type || "application/octet-stream");
  request.send(file);
  signal?.addEventListener("abort", abort);
  await ended;
  clearTimeout(stallTimer!);
  stopWatchingNetwork();
  signal?.removeEventListener("abort", abort);
  const { status, responseText } = request;
  if (!status) throw new ConnectionError("Upload failed");
  if (status >= 400) throw parseErrorResponse(request, responseText);
  return JSON.parse(responseText);
}
