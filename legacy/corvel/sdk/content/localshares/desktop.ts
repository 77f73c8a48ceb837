/** Saved posts of the desktop shell, which keeps them itself and downloads their videos. */
import { IpcBridge } from "../../../../desktop/ipcBridge";
import type { LocalShares } from "../localshares";
import type { Place, SavedShare } from "./types";

interface ShareList {
  savedShares?: string[];
  pausedShares?: { shareId: string; resolutionId: number | string }[];
}

const PROGRESS_MS = 500;

export function desktopPlace(shares: LocalShares) {
  const bridge = new IpcBridge().listen();
  const ask = async (message: string, ...values: unknown[]) => bridge.request(message, values);
  /** A film takes longer than any other answer. */
  const askPatiently = async (message: string, ...values: unknown[]) => bridge.request(message, values, Infinity);
  const progressOf = (id: string) => ask("getVideoDownloadProgress", id);

  /** Tells how far the download is, until the returned function is called. */
  function follow(id: string, tell: (percent: number) => void): () => void {
    let isOver = false;
    const timer = setInterval(async () => {
      const { progress } = (await progressOf(id).catch(() => undefined)) ?? {};
      if (typeof progress !== "number" || isOver) return;
      tell(progress * 100);
      if (progress >= 1) stop();
    }, PROGRESS_MS);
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

  const place: Place = {
    write: (stored) => ask("saveShareData", stored),
    async writeVideo(folder, id, video, { progress, resolutionId }) {
      if (!video?.original) throw "originalinfo";
      const stop = follow(id, (percent) => progress?.("video", percent));
      try {
        return Boolean(await askPatiently("saveShareVideo", folder, video.original, resolutionId));
      } finally {
        stop();
      }
    },
    async writePictures(folder, addresses) {
      try {
        return await askPatiently("saveShareImages", folder, addresses);
      } catch (error) {
        console.warn("[corvel] pictures not saved:", error);
        return addresses;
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
    ...place,
    getSegment: (directory: string, name: string) => ask("getVideoSegment", directory, name),
    videoDlProgress: progressOf,
    setVideoDlStatus: (id: string, status: unknown) => ask("setVideoDownloadStatus", id, status),
  };
}
