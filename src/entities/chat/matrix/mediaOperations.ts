import { MatrixError, MediaPrefix, Method } from "matrix-js-sdk";
import { torIsOn } from "#shared/native/torChoice";
import { nativeUploadFor } from "./nativeUpload";
import { patientUpload } from "./patientUpload";
import { RunningClient } from "./runningClient";
import type { MediaUploadEndpoint, UploadProgress, UrlPreview } from "./types";

/** The web view gives up on a service worker then. */
const WORKER_LIMIT_MS = 300_000;

/** Files on the home server. Addresses name the server in use; `mediaRequest` tells how to ask for what lies there. */
export class MediaOperations extends RunningClient {
  async getMediaUploadEndpoint(fileName?: string): Promise<MediaUploadEndpoint> {
    const token = this.running.getAccessToken();
    if (!token) throw new Error("No access token");
    const query = fileName ? `?${new URLSearchParams({ filename: fileName })}` : "";
    return { url: `${this.baseUrl}/_matrix/media/v3/upload${query}`, authorization: `Bearer ${token}` };
  }

  /** Resolves to the address from which the file can be downloaded. */
  async uploadContent(
    file: Blob,
    onProgress?: (progress: UploadProgress) => void,
    signal?: AbortSignal,
  ): Promise<string> {
    const native = this.running && nativeUploadFor(file.size);
    if (native) {
      const mimeType = file.type || "application/octet-stream";
      const getUploadEndpoint = () => this.getMediaUploadEndpoint();
      const mxc = await native.upload({ blob: file, mimeType, getUploadEndpoint, onProgress, signal });
      return this.mxcToHttp(mxc) ?? mxc;
    }
    const mxc = await this.upload(file, onProgress, signal);
    return this.mxcToHttp(mxc) ?? mxc;
  }

  /** Resolves to the mxc address. */
  private async upload(
    file: Blob,
    progressHandler?: (progress: UploadProgress) => void,
    signal?: AbortSignal,
  ): Promise<string> {
    const client = this.running;
    if (torIsOn() || !globalThis.XMLHttpRequest) {
      // what passes a service worker reports no progress
      const headers = { "Content-Type": file.type || "application/octet-stream" };
      const options = { prefix: MediaPrefix.V3, headers, localTimeoutMs: WORKER_LIMIT_MS, abortSignal: signal };
      const upload = client.http.authedRequest<{ content_uri: string }>(Method.Post, "/upload", {}, file, options);
      return (await upload).content_uri;
    }
    return (await patientUpload(client, file, progressHandler, signal)).content_uri;
  }

  /** The size in bytes of the largest file that the server takes, when it tells. */
  async getUploadLimit(): Promise<number | undefined> {
    return (await this.running.getMediaConfig())["m.upload.size"];
  }

  async uploadContentMxc(file: Blob): Promise<string> {
    return await this.upload(file);
  }

  mxcToHttp(mxc: string): string | null {
    return this.client?.mxcUrlToHttp(mxc) || null;
  }

  /** What the server finds at a web address: null when it finds nothing, an error when it could not be asked. */
  async getUrlPreview(url: string): Promise<UrlPreview | null> {
    try {
      const answer = await this.running.getUrlPreview(url.split("#", 1)[0], Date.now());
      const text = (name: string) => (typeof answer[name] === "string" ? answer[name] : undefined);
      const size = (name: string) => Number(answer[name]) || undefined;
      return {
        siteName: text("og:site_name"),
        title: text("og:title"),
        description: text("og:description"),
        imageUrl: this.mxcToHttp(text("og:image") ?? "") ?? undefined,
        imageWidth: size("og:image:width"),
        imageHeight: size("og:image:height"),
      };
    } catch (error) {
      if (!(error instanceof MatrixError) || error.isRateLimitError()) throw error;
      console.warn("[matrix-client] getUrlPreview error:", error);
      return null;
    }
  }
}
