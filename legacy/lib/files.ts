/** Saves files for the user: as a download of the browser, or in a folder of the phone. */
import { sanitizeFileName } from "#shared/lib/text/fileName";
import { convertStringToArrayBuffer } from "./base64";
import { fkit, getBase64 } from "./encodings";
import { folderAt, folderIn, writeFile } from "./phoneFiles";

interface Saved {
  name: string;
  url?: string;
}
interface Download {
  /** A URL, or the content in one of the formats below. */
  file: string;
  format?: string;
  name?: string;
  /** The name including the extension. */
  download?: string;
  /** Treats `file` as a URL, regardless of the format. */
  noA?: boolean;
}

const page = globalThis as {
  cordova?: { file?: { cacheDirectory: string } };
  device?: { platform?: string };
  /** Makes a new picture appear in the phone's gallery. */
  refreshMedia?: { refresh(address: string): void };
  saveAs?(download: Download): void;
};

const DATA_URL_HEADERS = new Map([
  ["xlsx", "data:application/vnd.openxmlformats-officedocument.spreadsheetml.sheet;base64,"],
  ["csv", "data:text/csv;charset=utf-8,"],
  ["pdf", "data:application/pdf;base64,"],
  ["txt", "data:text;charset=utf-8,"],
]);

/** Doesn't escape names and values. */
export function collectParameters(parameters: Record<string, unknown>, omitted: string[] = []): string {
  const pairs = Object.entries(parameters).filter(([name, value]) => value && !omitted.includes(name));
  return pairs.length ? `?${pairs.map((pair) => pair.join("=")).join("&")}` : "";
}

export const b64toBlob = (base64: string, type = ""): Blob => new Blob([convertStringToArrayBuffer(base64)], { type });

export function p_saveAs({ file, format = "", name = "unknown", download, noA }: Download): true {
  const kind = format.toLowerCase();
  const header = noA ? undefined : DATA_URL_HEADERS.get(kind);
  // in a URL, "#" would end the content, and line breaks would be removed
  const content = header && !header.endsWith("base64,") ? file.replace(/[#\r\n\t]/g, encodeURIComponent) : file;
  const link = document.createElement("a");
  Object.assign(link, { href: (header ?? "") + content, download: download || `${name}.${kind}`, target: "_blank" });
  document.body.append(link);
  link.click();
  link.remove();
  return true;
}

/** Uses the page's own function if there is one. */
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

/** For systems without a downloads folder. */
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

export async function downloadFileByUrl(url: string): Promise<{ base64: string; type: string }> {
  try {
    const response = await fetch(url);
    if (!response.ok) throw new Error(`Status ${response.status}`);
    const type = response.headers.get("content-type") ?? "";
    return { base64: await getBase64(new Blob([await response.arrayBuffer()], { type })), type };
  } catch (error) {
    console.error("[files]", url, error);
    throw new TypeError("Request failed", { cause: error });
  }
}
