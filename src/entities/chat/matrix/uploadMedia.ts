import { MediaPrefix, Method } from "matrix-js-sdk";
import { torIsOn } from "#shared/native/torChoice";
import type { MatrixClientService } from "./clientService";
import { nativeUploadFor } from "./nativeUpload";
import { uploadWithXhr } from "./xhrUpload";
import type { MediaUploadEndpoint, UploadProgress } from "./types";

/** A web view ends requests that take longer in a service worker. */
const SERVICE_WORKER_TIMEOUT_MS = 300_000;

export async function getMediaUploadEndpoint(
  { runningClient, baseUrl }: MatrixClientService,
  fileName?: string,
): Promise<MediaUploadEndpoint> {
  const token = runningClient.getAccessToken();
  if (!token) throw new Error("No access token");
  const query = fileName ? `?${new URLSearchParams({ filename: fileName })}` : "";
  return { url: `${baseUrl}/_matrix/media/v3/upload${query}`, authorization: `Bearer ${token}` };
}

/** Resolves to the address from which the file can be downloaded. */
export async function uploadContent(
  service: MatrixClientService,
  file: Blob,
  onProgress?: (progress: UploadProgress) => void,
  signal?: AbortSignal,
): Promise<string> {
  const native = service.runningClient && nativeUploadFor(file.size); // `runningClient` throws if there is no client
  const mxc = native
    ? await native.upload({
        blob: file,
        mimeType: file.type || "application/octet-stream",
        getUploadEndpoint: () => getMediaUploadEndpoint(service),
        onProgress,
        signal,
      })
    : await uploadContentMxc(service, file, onProgress, signal);
  return service.mxcToHttp(mxc) ?? mxc;
}

/** Resolves to the mxc address. */
export async function uploadContentMxc(
  { runningClient }: MatrixClientService,
  file: Blob,
  onProgress?: (progress: UploadProgress) => void,
  signal?: AbortSignal,
): Promise<string> {
  if (torIsOn() || !globalThis.XMLHttpRequest) {
    // through a service worker, an XMLHttpRequest reports no progress
    const headers = { "Content-Type": file.type || "application/octet-stream" };
    const options = { prefix: MediaPrefix.V3, headers, localTimeoutMs: SERVICE_WORKER_TIMEOUT_MS, abortSignal: signal };
    const upload = runningClient.http.authedRequest<{ content_uri: string }>(Method.Post, "/upload", {}, file, options);
    return (await upload).content_uri;
  }
  return (await uploadWithXhr(runningClient, file, onProgress, signal)).content_uri;
}

/** The size in bytes of the largest file that the server accepts; undefined when the server names no limit. */
export async function getUploadLimit({ runningClient }: MatrixClientService): Promise<number | undefined> {
  return (await runningClient.getMediaConfig())["m.upload.size"];
}
