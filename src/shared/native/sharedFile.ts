import { base64 } from "@scure/base";
import { isNative } from "./platform";

/** Reads a file that another application shared with this one. */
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
