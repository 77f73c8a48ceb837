/** Files that the user keeps: by the browser's download, or in the phone's own folder for them. */
import { sanitizeFileName } from "#shared/lib/text/fileName";
import { convertStringToArrayBuffer } from "./base64";
import { fkit, getBase64 } from "./encodings";
import { folderAt, folderIn, writeFile } from "./phoneFiles";

interface Saved {
  name: string;
  url?: string;
}
interface Download {
  /** An address, or the content in one of the formats below. */
  file: string;
  format?: string;
  name?: string;
  /** The whole name. */
  download?: string;
  /** `file` is an address in every case. */
  noA?: boolean;
}

const page = globalThis as {
  cordova?: { file?: { cacheDirectory: string } };
  device?: { platform?: string };
  /** Shows new pictures in the phone's gallery. */
  refreshMedia?: { refresh(address: string): void };
  saveAs?(download: Download): void;
};

const HEADS = new Map([
  ["xlsx", "data:application/vnd.openxmlformats-officedocument.spreadsheetml.sheet;base64,"],
  ["csv", "data:text/csv;charset=utf-8,"],
  ["pdf", "data:application/pdf;base64,"],
  ["txt", "data:text;charset=utf-8,"],
]);

/** Names and values stand as they are. */
export function collectParameters(parameters: Record<string, unknown>, omitted: string[] = []): string {
  const pairs = Object.entries(parameters).filter(([name, value]) => value && !omitted.includes(name));
  return pairs.length ? `?${pairs.map((pair) => pair.join("=")).join("&")}` : "";
}

export const b64toBlob = (base64: string, type = ""): Blob => new Blob([convertStringToArrayBuffer(base64)], { type });

export function p_saveAs({ file, format = "", name = "unknown", download, noA }: Download): true {
  const kind = format.toLowerCase();
  const head = noA ? undefined : HEADS.get(kind);
  // an address ends at the first "#", and drops line breaks
  const content = head && !head.endsWith("base64,") ? file.replace(/[#\r\n\t]/g, encodeURIComponent) : file;
  const link = document.createElement("a");
  Object.assign(link, { href: (head ?? "") + content, download: download || `${name}.${kind}`, target: "_blank" });
  document.body.append(link);
  link.click();
  link.remove();
  return true;
}

/** By the page's own function, if it has one. */
export function _saveAs(download: Download): void {
  if (page.saveAs) page.saveAs(download);
  else p_saveAs(download);
}

const downloadsFolder = (): Promise<DirectoryEntry> =>
  new Promise((done, fail) =>
    window.requestFileSystem(
      LocalFileSystem.PERSISTENT,
      0,
      (system) => done(system.root as unknown as DirectoryEntry),
      fail,
    ),
  );

/** Where the system has no such folder, or refuses it. */
function sharedFolder(): Promise<DirectoryEntry> {
  const { device, cordova } = page;
  return folderAt(device?.platform === "iOS" ? cordova!.file!.cacheDirectory : "file:///storage/emulated/0/");
}

async function saveOnPhone(content: Blob, name: string, toDownloads?: boolean): Promise<Saved> {
  const root = toDownloads ? await downloadsFolder().catch(sharedFolder) : await sharedFolder();
  const file = await writeFile(await folderIn(root, "Download", true), sanitizeFileName(name), content);
  const url = file.toURL();
  page.refreshMedia?.refresh(url);
  return { name: file.name, url };
}

export function p_saveAsOnPhone(
  content: Blob,
  name: string,
  done?: (saved: Saved | null, error?: unknown) => void,
  toDownloads?: boolean,
): void {
  void saveOnPhone(content, name, toDownloads).then(
    (saved) => done?.(saved),
    (error: unknown) => done?.(null, error),
  );
}

export async function saveBase64File(name: string, dataUrl: string, type: string): Promise<Saved> {
  const format = fkit.extensionBase64(dataUrl);
  if (page.cordova) return saveOnPhone(b64toBlob(dataUrl.split(",")[1], type), `${name}.${format}`, true);
  p_saveAs({ file: dataUrl, format, name });
  return { name };
}

export async function downloadFileByUrl(address: string): Promise<{ base64: string; type: string }> {
  try {
    const answer = await fetch(address);
    if (!answer.ok) throw new Error(`Status ${answer.status}`);
    const type = answer.headers.get("content-type") ?? "";
    return { base64: await getBase64(new Blob([await answer.arrayBuffer()], { type })), type };
  } catch (error) {
    console.error("[files]", address, error);
    throw new TypeError("Request failed", { cause: error });
  }
}
