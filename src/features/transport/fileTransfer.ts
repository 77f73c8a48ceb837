/**
 * Transfers the chat's files through Tor on Android. The shell does it itself, since the web view aborts long transfers and
 * keeps whole files in memory.
 */
import { Capacitor } from "@capacitor/core";
import type {
  MediaRequest,
  MediaUploadEndpoint,
  NativeDownload,
  NativeUpload,
  UploadProgress,
} from "#entities/chat/matrix/index";
import { base64Of } from "#shared/lib/media/base64Blob";
import { isAndroid } from "#shared/native/platform";
import { TorFile } from "#shared/native/torPlugins";
import { torService } from "./tor/torService";

/** Smaller files are uploaded like other requests. */
export const NATIVE_TOR_UPLOAD_THRESHOLD_BYTES = 5 * 2 ** 20;
/** A multiple of 3, so that the Base64 texts of the pieces can be concatenated. */
const PIECE_BYTES = 3 * 2 ** 20;

const EXTENSIONS: [inType: RegExp, extension: string][] = [
  [/jpe?g/, ".jpg"],
  [/png/, ".png"],
  [/gif/, ".gif"],
  [/webp/, ".webp"],
  [/mp4/, ".mp4"],
  [/webm/, ".webm"],
  [/pdf/, ".pdf"],
  [/ogg/, ".ogg"],
];

export const isTorMediaTransferActive = (): boolean =>
  isAndroid &&
  Capacitor.isPluginAvailable("TorFile") &&
  torService.mode.value !== "neveruse" &&
  !torService.initFailed.value &&
  torService.matrixBaseUrl !== "";

export const shouldUseNativeTorUpload = (size: number): boolean =>
  size >= NATIVE_TOR_UPLOAD_THRESHOLD_BYTES && isTorMediaTransferActive();

/** The server responds with the URL of the content, or with JSON that contains it. */
export function parseMatrixUploadResponse(answer: string): string {
  const text = answer.trim();
  if (text.startsWith("mxc://")) return text;
  const { content_uri: address } = JSON.parse(text) as { content_uri?: string };
  if (!address) throw new Error("Matrix upload response missing content_uri");
  return address;
}

interface UploadOptions {
  blob: Blob;
  mimeType: string;
  getUploadEndpoint(): Promise<MediaUploadEndpoint>;
  onProgress?(progress: UploadProgress): void;
  signal?: AbortSignal;
}

function checkNotCancelled(signal?: AbortSignal): void {
  if (signal?.aborted) throw new DOMException("Upload cancelled", "AbortError");
}

const listen = (id: string, onPercent: (percent: number) => void) =>
  TorFile.addListener("progress", (event) => event.id === id && onPercent(event.percent));

/** Resolves to the mxc URL. A running transfer can't be stopped, so its result is ignored after a cancellation. */
export async function uploadMediaViaTorFile(options: UploadOptions): Promise<string> {
  const { blob, mimeType, getUploadEndpoint, onProgress, signal } = options;
  checkNotCancelled(signal);
  const id = crypto.randomUUID();
  const extension = EXTENSIONS.find(([inType]) => inType.test(mimeType))?.[1] ?? ".bin";
  const { Filesystem, Directory } = await import("@capacitor/filesystem");
  const file = { path: `tor-upload-${id}${extension}`, directory: Directory.Cache };
  const progress = await listen(id, (percent) =>
    onProgress?.({ loaded: Math.round((blob.size * percent) / 100), total: blob.size }),
  );
  try {
    await Filesystem.writeFile({ ...file, data: "" });
    for (let at = 0; at < blob.size; at += PIECE_BYTES) {
      checkNotCancelled(signal);
      await Filesystem.appendFile({ ...file, data: await base64Of(blob.slice(at, at + PIECE_BYTES)) });
    }
    const { uri: filePath } = await Filesystem.getUri(file);
    const { url: uploadUrl, authorization } = await getUploadEndpoint();
    const { contentUri } = await TorFile.upload({ filePath, uploadUrl, mimeType, authorization, id });
    checkNotCancelled(signal);
    return parseMatrixUploadResponse(contentUri);
  } finally {
    await Promise.allSettled([progress.remove(), Filesystem.deleteFile(file)]);
  }
}

/** Deletes the phone's copy after reading, since it would remain when the message or account is deleted. */
export async function downloadMediaViaTorFile(
  request: MediaRequest,
  onPercent: (percent: number) => void = () => {},
): Promise<Blob> {
  const id = crypto.randomUUID();
  const progress = await listen(id, onPercent);
  try {
    const { filePath, mimeType } = await TorFile.download({ ...request, id });
    const response = await fetch(Capacitor.convertFileSrc(filePath));
    if (!response.ok) throw new Error(`Failed to read Tor download: ${response.status}`);
    const blob = await response.blob();
    const { Filesystem } = await import("@capacitor/filesystem");
    await Filesystem.deleteFile({ path: filePath }).catch(() => {});
    return mimeType ? blob.slice(0, blob.size, mimeType) : blob;
  } finally {
    void progress.remove();
  }
}

export const nativeUpload: NativeUpload = { isWanted: shouldUseNativeTorUpload, upload: uploadMediaViaTorFile };
export const nativeDownload: NativeDownload = { isWanted: isTorMediaTransferActive, download: downloadMediaViaTorFile };
