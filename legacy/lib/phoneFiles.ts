/// <reference types="cordova-plugin-file" />
/// <reference types="cordova-plugin-file-transfer" />
/** Promise-based functions for the phone shell's file and download plugins. */
import { isios } from "./index";

const page = globalThis as {
  cordova?: { file?: { externalDataDirectory?: string | null; dataDirectory: string } };
  WkWebView?: { convertFilePath(path: string): string };
};

export async function rootFolder(): Promise<DirectoryEntry> {
  const directories = page.cordova?.file;
  if (!directories) throw "storage";
  const path = directories.externalDataDirectory || directories.dataDirectory;
  return folderAt(path);
}

export const folderAt = (path: string): Promise<DirectoryEntry> =>
  new Promise((done, fail) => window.resolveLocalFileSystemURL(path, (folder) => done(folder as DirectoryEntry), fail));

export const folderIn = (parent: DirectoryEntry, name: string, create = false): Promise<DirectoryEntry> =>
  new Promise((done, fail) => parent.getDirectory(name, { create }, done, fail));

const fileIn = (folder: DirectoryEntry, name: string, create = false): Promise<FileEntry> =>
  new Promise((done, fail) => folder.getFile(name, { create }, done, fail));

export async function entriesOf(folder: DirectoryEntry): Promise<Entry[]> {
  const reader = folder.createReader();
  const entries: Entry[] = [];
  for (;;) {
    const batch = await new Promise<Entry[]>((done, fail) => reader.readEntries(done, fail));
    if (!batch.length) return entries;
    entries.push(...batch);
  }
}

export const contentOf = (file: FileEntry): Promise<File> => new Promise((done, fail) => file.file(done, fail));

export async function readJson(folder: DirectoryEntry, name: string): Promise<any> {
  const content = await contentOf(await fileIn(folder, name));
  const text = await new Promise<string>((done, fail) => {
    const reader = new FileReader();
    reader.onload = () => done(String(reader.result));
    reader.onerror = () => fail(reader.error);
    reader.readAsText(content);
  });
  return JSON.parse(text);
}

/** Replaces the content of the file. */
export async function writeFile(folder: DirectoryEntry, name: string, content: Blob): Promise<FileEntry> {
  const file = await fileIn(folder, name, true);
  const writer = await new Promise<FileWriter>((done, fail) => file.createWriter(done, fail));
  const runWriter = (act: () => void) =>
    new Promise<void>((done, fail) => {
      writer.onwriteend = () => done();
      writer.onerror = () => fail(writer.error);
      act();
    });
  await runWriter(() => writer.truncate(0)); // otherwise the rest of a longer old content would stay
  await runWriter(() => writer.write(content));
  return file;
}

export async function writeJson(folder: DirectoryEntry, name: string, value: object): Promise<void> {
  await writeFile(folder, name, new Blob([JSON.stringify(value)]));
}

export async function download(
  url: string,
  folder: DirectoryEntry,
  name: string,
  onProgress?: (event: ProgressEvent) => void,
): Promise<FileEntry> {
  const file = await fileIn(folder, name, true);
  const transfer = new FileTransfer();
  if (onProgress) transfer.onprogress = onProgress;
  return new Promise((done, fail) => transfer.download(url, file.toURL(), done, fail));
}

export const removeFolder = (folder: DirectoryEntry): Promise<void> =>
  new Promise((done, fail) => folder.removeRecursively(done, fail));

/** The web view on iPhones needs a special URL to display a file. */
export const displayUrlOf = (url: string): string =>
  isios() && page.WkWebView ? page.WkWebView.convertFilePath(url) : url;
