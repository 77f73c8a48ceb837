import type { MediaUploadEndpoint, UploadProgress } from "./types";

/** Uploads large files through the phone shell while requests go through Tor. */
export interface NativeUpload {
  isWanted(size: number): boolean;
  /** Resolves to the mxc address. */
  upload(job: {
    blob: Blob;
    mimeType: string;
    getUploadEndpoint(): Promise<MediaUploadEndpoint>;
    onProgress?(progress: UploadProgress): void;
    signal?: AbortSignal;
  }): Promise<string>;
}

let registered: NativeUpload | undefined;

/** Called once by the transport when the application starts. */
export function registerNativeUpload(upload: NativeUpload): void {
  registered = upload;
}

export const nativeUploadFor = (size: number): NativeUpload | undefined =>
  registered?.isWanted(size) ? registered : undefined;
