/** Saved posts as files of the phone shell: posts/POST/share.json, and videos/VIDEO/ with the video, its preview and info.json. */
import {
  contentOf,
  displayUrlOf,
  download,
  entriesOf,
  folderIn,
  readJson,
  removeFolder,
  rootFolder,
  writeJson,
} from "../../../../lib/phoneFiles";
import type { LocalShares } from "../localshares";
import { urlOn } from "../videos/services";
import type { ShareStorage, SavedShare, SavedVideo } from "./types";

const PREVIEW = "preview.jpg";
/** Written last, so a video without this file is incomplete. */
const INFO = "info.json";
const INCOMPLETE_VIDEO = new Error("a video was not loaded to its end");

/** The ids come from other servers. This check keeps them from leading to another folder. */
function fileNameOf(id: unknown): string {
  if (!/^[\w-]+$/.test(String(id))) throw new Error("not a name for a file");
  return String(id);
}

const postsFolder = async () => folderIn(await rootFolder(), "posts", true);
const isFolder = (entry: Entry): entry is DirectoryEntry => entry.isDirectory;
const isFile = (entry: Entry): entry is FileEntry => entry.isFile;

async function readVideo(folder: DirectoryEntry): Promise<SavedVideo> {
  const files = (await entriesOf(folder)).filter(isFile);
  if (!files.some(({ name }) => name === INFO)) throw INCOMPLETE_VIDEO;
  const infos = await readJson(folder, INFO).catch((error: unknown) => console.warn("[corvel] damaged:", error));
  const saved: SavedVideo = { id: folder.name, ...(infos && { infos }) };
  for (const file of files) {
    const { type, size } = await contentOf(file);
    if (file.name === INFO || (type && type !== "video/mp4")) continue;
    return { ...saved, size, video: Object.assign(file, { internalURL: displayUrlOf(file.toInternalURL()) }) };
  }
  return saved;
}

async function readShare(folder: DirectoryEntry): Promise<SavedShare> {
  const share = await readJson(folder, "share.json");
  const videos = (await entriesOf(await folderIn(folder, "videos", true))).filter(isFolder);
  const read = await Promise.all(videos.map(readVideo));
  return { id: folder.name, share, videos: Object.fromEntries(read.map((video) => [video.id, video])) };
}

async function dataUrl(url: string): Promise<string> {
  try {
    const response = await fetch(url);
    if (!response.ok) return url;
    const content = await response.blob();
    return await new Promise<string>((done, fail) => {
      const reader = new FileReader();
      reader.onload = () => done(String(reader.result));
      reader.onerror = () => fail(reader.error);
      reader.readAsDataURL(content);
    });
  } catch {
    return url;
  }
}

const undo = async (id: string) => removeFolder(await folderIn(await postsFolder(), fileNameOf(id)));

export function createPhoneStorage(shares: LocalShares): ShareStorage {
  return {
    async write(stored) {
      const folder = await folderIn(await postsFolder(), fileNameOf(stored.id), true);
      await writeJson(folder, "share.json", stored);
      return folder;
    },

    async writeVideo(folder: DirectoryEntry, _id, information, { progress, resolutionId }) {
      const { original } = information ?? {};
      if (!original) throw "originalinfo";
      const file = original.streamingPlaylists?.[0]?.files.find(({ resolution }) => resolution.id === resolutionId);
      if (!file) throw "fileDownloadUrl";
      await folderIn(folder, "videos").then(removeFolder, () => {}); // left by an interrupted download
      const videos = await folderIn(folder, "videos", true);
      const target = await folderIn(videos, fileNameOf(original.uuid), true);
      const infos = { thumbnail: urlOn(original, original.thumbnailPath), videoDetails: { ...original } };
      try {
        const picture = displayUrlOf((await download(infos.thumbnail!, target, PREVIEW)).toURL());
        infos.thumbnail = picture;
        infos.videoDetails.previewPath = picture;
      } catch (error) {
        console.warn("[corvel] download thumbnail error", error);
      }
      await download(
        file.fileDownloadUrl,
        target,
        `${fileNameOf(resolutionId)}.mp4`,
        ({ loaded, total }) => total && progress?.("video", (100 * loaded) / total),
      );
      await writeJson(target, INFO, infos);
      return true;
    },

    writePictures: (_folder, urls) => Promise.all(urls.map(dataUrl)),

    get: async (id) => readShare(await folderIn(await postsFolder(), fileNameOf(id))),

    async getall() {
      const folders = (await entriesOf(await postsFolder())).filter(isFolder);
      const read = folders.map(async (folder) => {
        try {
          return await readShare(folder);
        } catch (error) {
          console.warn("[corvel] a saved post can't be read:", error);
          if (error === INCOMPLETE_VIDEO && !shares.saving[folder.name]) await removeFolder(folder).catch(() => {});
          return [];
        }
      });
      return (await Promise.all(read)).flat();
    },

    undo,
    async delete(id) {
      await undo(id);
      shares.clearfromstorage(id);
    },
  };
}
