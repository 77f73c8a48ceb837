import type { ChatDatabase } from "#entities/chat/db/index";
import { base64Of } from "#shared/lib/media/base64Blob";
import { removeOpenedFiles } from "#shared/native/saveFile";

/** The storage for cached files. */
export interface MediaStore {
  /** Resolves to null if there is no file, or if it can't be read. */
  read(mxc: string): Promise<Blob | null>;
  write(mxc: string, blob: Blob): Promise<void>;
  delete(mxc: string): Promise<void>;
  clear(): Promise<void>;
}

/** Stores files in the account's chat database, for browsers and the desktop shell. */
export class IndexedDbMediaStore implements MediaStore {
  constructor(private readonly db: ChatDatabase) {}

  async read(mxc: string): Promise<Blob | null> {
    const row = await this.db.mediaCacheBlobs.get(mxc).catch(() => undefined);
    return row?.blob ?? null;
  }

  async write(mxc: string, blob: Blob): Promise<void> {
    await this.db.mediaCacheBlobs.put({ mxc, blob });
  }

  async delete(mxc: string): Promise<void> {
    await this.db.mediaCacheBlobs.delete(mxc);
  }

  async clear(): Promise<void> {
    await this.db.mediaCacheBlobs.clear();
  }
}

/**
 * Stores files in the phone's cache directory, which all accounts share. Each has an index of its own files in its database.
 */
export class CacheDirMediaStore implements MediaStore {
  async read(mxc: string): Promise<Blob | null> {
    try {
      const { Filesystem, Directory } = await import("@capacitor/filesystem");
      const { data } = await Filesystem.readFile({ path: mediaCachePath(mxc), directory: Directory.Cache });
      if (!data) return null;
      if (data instanceof Blob) return data;
      return await (await fetch(`data:application/octet-stream;base64,${data}`)).blob();
    } catch {
      return null;
    }
  }

  async write(mxc: string, blob: Blob): Promise<void> {
    const { Filesystem, Directory } = await import("@capacitor/filesystem");
    const data = await base64Of(blob);
    await Filesystem.writeFile({ path: mediaCachePath(mxc), directory: Directory.Cache, data, recursive: true });
  }

  async delete(mxc: string): Promise<void> {
    const { Filesystem, Directory } = await import("@capacitor/filesystem");
    await Filesystem.deleteFile({ path: mediaCachePath(mxc), directory: Directory.Cache });
  }

  /**
   * Deletes all files: those of other accounts too, which can download them again, and copies that were opened in other
   * applications.
   */
  async clear(): Promise<void> {
    const { Filesystem, Directory } = await import("@capacitor/filesystem");
    await Filesystem.rmdir({ path: "media-cache", directory: Directory.Cache, recursive: true }).catch(() => {});
    await removeOpenedFiles();
  }

  /** Deletes the copies that were opened in other applications, and all files except those with these keys. */
  async clearExcept(keys: readonly string[]): Promise<void> {
    const { Filesystem, Directory } = await import("@capacitor/filesystem");
    const directory = Directory.Cache;
    const kept = new Set(keys.map(mediaCachePath));
    const none = { files: [] }; // the phone has emptied its cache
    const { files } = await Filesystem.readdir({ path: "media-cache", directory }).catch(() => none);
    const unwanted = files.map(({ name }) => `media-cache/${name}`).filter((path) => !kept.has(path));
    await Promise.allSettled(unwanted.map((path) => Filesystem.deleteFile({ path, directory })));
    await removeOpenedFiles();
  }
}

export const mediaCachePath = (mxc: string): string =>
  `media-cache/${btoa(mxc).replaceAll("+", "-").replaceAll("/", "_").replace(/=+$/, "")}`;
