import type { ChatDatabase } from "#entities/chat/db/index";
import { base64Of } from "#shared/lib/media/base64Blob";
import { removeOpenedFiles } from "#shared/native/saveFile";

/** Where the cached files lie. */
export interface MediaStore {
  /** null when there is none, or none that can be read. */
  read(mxc: string): Promise<Blob | null>;
  write(mxc: string, blob: Blob): Promise<void>;
  delete(mxc: string): Promise<void>;
  clear(): Promise<void>;
}

/** In the account's chat database: browsers and the desktop shell. */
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

/** As files in the phone's cache directory, for all accounts together: an account finds its own by its index. */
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

  /** Also clears what other accounts have there, who load it again, and the files that were opened in other applications. */
  async clear(): Promise<void> {
    const { Filesystem, Directory } = await import("@capacitor/filesystem");
    await Filesystem.rmdir({ path: "media-cache", directory: Directory.Cache, recursive: true }).catch(() => {});
    await removeOpenedFiles();
  }

  /** The same without the files of those names. */
  async clearExcept(names: readonly string[]): Promise<void> {
    const { Filesystem, Directory } = await import("@capacitor/filesystem");
    const directory = Directory.Cache;
    const kept = new Set(names.map(mediaCachePath));
    const none = { files: [] }; // the phone has emptied its cache
    const { files } = await Filesystem.readdir({ path: "media-cache", directory }).catch(() => none);
    const others = files.map(({ name }) => `media-cache/${name}`).filter((path) => !kept.has(path));
    await Promise.allSettled(others.map((path) => Filesystem.deleteFile({ path, directory })));
    await removeOpenedFiles();
  }
}

export const mediaCachePath = (mxc: string): string =>
  `media-cache/${btoa(mxc).replaceAll("+", "-").replaceAll("/", "_").replace(/=+$/, "")}`;
