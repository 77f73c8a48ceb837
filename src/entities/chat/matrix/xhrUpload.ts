/**
 * In place of the library's own upload, which gives up after 30 s without progress. A phone's system takes over up to a megabyte at
 * once: on a slow line that is still on its way while the browser sees no progress.
 */
import { ConnectionError, MediaPrefix, parseErrorResponse, type MatrixClient } from "matrix-js-sdk";
import { onNetworkChange } from "#shared/lib/page/connectivity";
import type { UploadProgress } from "./types";

const STALL_MS = 30_000;
/** In bytes. */
const TAKEN_OVER = 1_000_000;
/** Bytes per millisecond, where a phone's data are used up. */
const SLOWEST = 4;

export async function uploadWithXhr(
  { http }: MatrixClient,
  file: Blob,
  onProgress?: (progress: UploadProgress) => void,
  signal?: AbortSignal,
): Promise<{ content_uri: string }> {
  signal?.throwIfAborted();
  const request = new XMLHttpRequest();
  const stop = () => request.abort();
  const ended = new Promise((resolve) => (request.onloadend = resolve));
  let timer: ReturnType<typeof setTimeout>;
  function wait(takenOver = 0): void {
    clearTimeout(timer);
    timer = setTimeout(stop, STALL_MS + takenOver / SLOWEST);
  }
  wait();
  request.upload.onprogress = ({ loaded, total }) => {
    wait(Math.min(loaded, TAKEN_OVER));
    onProgress?.({ loaded, total });
  };
  // on another network than before, what the system took over is lost, and nobody tells
  const ignoreNetwork = onNetworkChange(({ previousConnected }) => previousConnected || wait());
  request.open("POST", http.getUrl("/upload", undefined, MediaPrefix.V3));
  request.setRequestHeader("Authorization", `Bearer ${http.opts.accessToken}`);
  request.setRequestHeader("Content-Type", file.type || "application/octet-stream");
  request.send(file);
  signal?.addEventListener("abort", stop);
  await ended;
  clearTimeout(timer!);
  ignoreNetwork();
  signal?.removeEventListener("abort", stop);
  const { status, responseText } = request;
  if (!status) throw new ConnectionError("Upload failed");
  if (status >= 400) throw parseErrorResponse(request, responseText);
  return JSON.parse(responseText);
}
