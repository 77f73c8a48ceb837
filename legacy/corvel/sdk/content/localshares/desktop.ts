/** Saved posts of the desktop shell, which stores them and downloads their videos. */
import { IpcBridge } from "../../../../desktop/ipcBridge";
import type { LocalShares } from "../localshares";
import type { ShareStorage, SavedShare } from "./types";

interface ShareList {
  savedShares?: string[];
  pausedShares?: { shareId: string; resolutionId: number | string }[];
}

const PROGRESS_INTERVAL_MS = 500;

export function createDesktopStorage(shares: LocalShares) {
  const bridge = new IpcBridge().listen();
  const ask = async (message: string, ...values: unknown[]) => bridge.request(message, values);
  /** For downloads, which take longer than the usual timeout. */
  const askWithoutTimeout = async (message: string, ...values: unknown[]) => bridge.request(message, values, Infinity);
  const progressOf = (id: string) => ask("getVideoDownloadProgress", id);

  /** Reports the progress of the download until the returned function is called. */
  function reportProgress(id: string, onProgress: (percent: number) => void): () => void {
    let isOver = false;
    const timer = setInterval(async () => {
      const { progress } = (await progressOf(id).catch(() => undefined)) ?? {};
      if (typeof progress !== "number" || isOver) return;
      onProgress(progress * 100);
      if (progress >= 1) stop();
    }, PROGRESS_INTERVAL_MS);
    const stop = () => {
      isOver = true;
      clearInterval(timer);
    };
    return stop;
  }

  async function get(id: string): Promise<SavedShare> {
    const share = await ask("getShareData", id);
    if (!share?.share) throw new Error(`saved post ${id} is empty`);
    const videoId = share.share.u?.split(/\/|%2F/).at(-1);
    if (!videoId) return { id, share };
    const video = await ask("getVideoData", id, videoId);
    return { id, share, videos: video ? { [videoId]: video } : {} };
  }

  const storage: ShareStorage = {
    write: (stored) => ask("saveShareData", stored),
    async writeVideo(folder, id, video, { progress, resolutionId }) {
      if (!video?.original) throw "originalinfo";
      const stop = reportProgress(id, (percent) => progress?.("video", percent));
      try {
        return Boolean(await askWithoutTimeout("saveShareVideo", folder, video.original, resolutionId));
      } finally {
        stop();
      }
    },
    async writePictures(folder, urls) {
      try {
        return await askWithoutTimeout("saveShareImages", folder, urls);
      } catch (error) {
        console.warn("[corvel] pictures not saved:", error);
        return urls;
      }
    },
    get,
    async getall() {
      const { savedShares = [], pausedShares = [] }: ShareList = (await ask("getShareList")) ?? {};
      const found: SavedShare[] = [];
      for (const id of savedShares) {
        try {
          found.push(await get(id));
        } catch (error) {
          console.warn("[corvel] a saved post can't be read:", error);
        }
      }
      for (const { shareId, resolutionId } of pausedShares) shares.paused[shareId] = resolutionId;
      return found;
    },
    undo: (id) => ask("deleteShareWithVideo", id),
    async delete(id) {
      shares.clearfromstorage(id);
      await ask("deleteShareWithVideo", id);
    },
  };
  return {
    ...storage,
    getSegment: (directory: string, name: string) => ask("getVideoSegment", directory, name),
    videoDlProgress: progressOf,
    setVideoDlStatus: (id: string, status: unknown) => ask("setVideoDownloadStatus", id, status),
  };
}
