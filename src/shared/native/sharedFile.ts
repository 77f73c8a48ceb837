import { base64 } from "@scure/base";
import { isNative } from "./platform";

/** Reads a file that another application has shared with this one. */
export async function sharedUriToBlob(uri: string, mimeType: string): Promise<Blob> {
  if (isNative && /^(content|file):\/\//.test(uri)) {
    const { Filesystem } = await import("@capacitor/filesystem");
    const { data } = await Filesystem.readFile({ path: uri });
    return typeof data === "string" ? new Blob([new Uint8Array(base64.decode(data))], { type: mimeType }) : data;
  }
  const response = await fetch(uri);
  if (!response.ok) throw new Error(`Share fetch failed: ${response.status}`);
  return response.blob();
}

/** The prefix of the copies of shared files that stay in the phone's cache until they are sent. */
export const SHARED_COPY = "share-";

/** Called when the file was sent. */
export async function removeSharedCopy(uri: string): Promise<void> {
  if (!uri.split("/").at(-1)!.startsWith(SHARED_COPY)) return;
  const { Filesystem } = await import("@capacitor/filesystem");
  await Filesystem.deleteFile({ path: uri }).catch(() => {});
}

/** Deletes the copies, except those that are named in the stored request to share them. */
export async function removeSharedCopies(storedRequest = ""): Promise<void> {
  const { Filesystem, Directory } = await import("@capacitor/filesystem");
  const directory = Directory.Cache;
  const { files } = await Filesystem.readdir({ path: "", directory });
  for (const { name } of files)
    if (name.startsWith(SHARED_COPY) && !storedRequest.includes(name))
      await Filesystem.deleteFile({ path: name, directory }).catch(() => {});
}
