/** Saves a file to the device's gallery or downloads, or opens it in another application. */
import { registerPlugin } from "@capacitor/core";
import { base64Of } from "#shared/lib/media/base64Blob";
import { plainFileName, sanitizeFileName } from "#shared/lib/text/fileName";
import { getDesktopBridge } from "./desktop";
import { isAndroid, isNative } from "./platform";
import { ShareSheet } from "./shareSheet";

const SaveMedia = registerPlugin<{
  save(file: { base64: string; fileName: string; mimeType: string }): Promise<unknown>;
}>("SaveMedia");

const FileOpener = registerPlugin<{
  open(file: { filePath: string; contentType: string; openWithDefault: boolean }): Promise<void>;
}>("FileOpener");

const bytesAt = async (url: string) => (await fetch(url)).blob();

/** On iPhones, opens the file in another application instead. Only phones use the MIME type. */
export async function saveFile(url: string, name: string, mimeType: string): Promise<void> {
  if (!isAndroid) return openFile(url, name, mimeType);
  await SaveMedia.save({ base64: await base64Of(await bytesAt(url)), fileName: sanitizeFileName(name), mimeType });
}

/** On phones, opens the file in another application. In browsers and the desktop shell, saves it. */
export async function openFile(url: string, name: string, mimeType: string): Promise<void> {
  if (isNative) return openOnPhone(await base64Of(await bytesAt(url)), sanitizeFileName(name), mimeType);

  const fileName = plainFileName(name);
  const desktop = getDesktopBridge();
  if (desktop?.saveFile) {
    try {
      return await desktop.saveFile(fileName, await (await bytesAt(url)).arrayBuffer());
    } catch (error) {
      console.warn("[saveFile] the desktop shell could not save:", error);
    }
  }
  const link = document.createElement("a");
  link.href = url;
  link.download = fileName;
  document.body.append(link);
  link.click();
  link.remove();
}

/** The folder in the phone's cache for files that were opened in other applications. */
const OPENED = "media-cache-preview";

/** Deletes the copies that were made for other applications. */
export async function removeOpenedFiles(): Promise<void> {
  if (!isNative) return;
  const { Filesystem, Directory } = await import("@capacitor/filesystem");
  await Filesystem.rmdir({ path: OPENED, directory: Directory.Cache, recursive: true }).catch(() => {}); // the folder may not exist
}

async function openOnPhone(data: string, fileName: string, contentType: string): Promise<void> {
  const { Filesystem, Directory } = await import("@capacitor/filesystem");
  const path = `${OPENED}/${fileName}`;
  const { uri } = await Filesystem.writeFile({ path, directory: Directory.Cache, data, recursive: true });
  try {
    await FileOpener.open({ filePath: uri, contentType, openWithDefault: true });
  } catch (error) {
    console.warn("[saveFile] native open failed, trying share:", error);
    await ShareSheet.share({ title: fileName, files: [uri] });
  }
}
