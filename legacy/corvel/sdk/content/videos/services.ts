/** Loads data about videos from the services that host them. */
import { parseVideo, videoImage } from "../../../../lib/index";
import type { Platform } from "../../../platform";

/** A video's data from its server, fetched by the platform's proxy. */
export interface ServerRecord {
  uuid?: string;
  /** The server's host. */
  from?: string;
  previewPath?: string;
  thumbnailPath?: string;
  views?: number;
  viewers?: number;
  duration?: number;
  aspectRatio?: number;
  isLive?: boolean;
  createdAt?: string;
  streamingPlaylists?: { files: VideoFile[] }[];
}
export interface VideoFile {
  resolution: { id: number | string; label?: string };
  fileDownloadUrl: string;
}

export interface VideoEntry {
  link: string;
  meta: ReturnType<typeof parseVideo>;
  data?: VideoInformation;
  /** Set by pages while the server still transcodes the video. The data is then loaded again each time. */
  waitTranscoding?: unknown;
}
export interface VideoInformation {
  /** Addresses of preview pictures. */
  image?: string;
  thumbnail?: string;
  views?: number;
  viewers?: number;
  duration?: number;
  isLive?: boolean;
  aspectRatio?: number;
  isCorrect?: boolean;
  original?: ServerRecord;
}
/** Rejects if none of the videos can be loaded. */
export type Service = (entries: VideoEntry[], forceUpdate?: boolean) => Promise<VideoEntry[]>;

/** Data from video servers by video id. Players on the page read this shared object. */
export function serverRecords(): Record<string, ServerRecord> {
  const page = globalThis as { peertubeglobalcache?: Record<string, ServerRecord> };
  return (page.peertubeglobalcache ??= Object.create(null) as Record<string, ServerRecord>);
}

export const urlOn = ({ from }: ServerRecord, path?: string): string | undefined =>
  from && path ? URL.parse(path, `https://${from}`)?.href.match(/^https:.*/)?.[0] : undefined;

/** For live videos, and for older ones, since servers didn't report an aspect ratio before this date. */
const DEFAULT_ASPECT_RATIO = 1.78;
const ASPECT_RATIOS_SINCE = new Date(2021, 4, 19);

export function addServerRecords(records: Record<string, ServerRecord>, entries: VideoEntry[]): VideoEntry[] {
  for (const entry of entries) {
    const original = Object.hasOwn(records, entry.link) && records[entry.link];
    if (!original) continue;
    const { views, viewers, duration, isLive, createdAt } = original;
    if (isLive || (createdAt && new Date(createdAt) < ASPECT_RATIOS_SINCE)) original.aspectRatio = DEFAULT_ASPECT_RATIO;
    entry.data = {
      image: urlOn(original, original.previewPath),
      thumbnail: urlOn(original, original.thumbnailPath),
      views,
      viewers,
      duration,
      isLive,
      aspectRatio: original.aspectRatio || 1,
      isCorrect: Boolean(original.uuid),
      original,
    };
    const { id } = entry.meta;
    if (!id) continue;
    serverRecords()[id] = original;
    serverRecords()[id.replace("/audio", "")] = original;
  }
  return entries;
}

export function createVideoServices(platform: Platform) {
  const loadFromProxy = async (entries: VideoEntry[], options?: object) => {
    const urls = entries.map(({ link }) => link);
    return addServerRecords(await platform.app.api.fetch("peertube/videos", { urls, ...options }), entries);
  };
  const withPreviewOnly: Service = async (entries) =>
    entries.map((entry) => ({ ...entry, data: { image: videoImage(entry.meta), views: 0 } }));

  async function loadFromBitchute(entry: VideoEntry): Promise<VideoEntry> {
    const preview = await platform.sdk.remote.getnew(entry.link.replace("/embed/", "/video/"), "bitchute");
    if (!preview?.video?.as) throw new Error(`no video at ${entry.link}`);
    return { ...entry, data: { views: 0, image: preview.video.preview } };
  }

  async function loadFromServer({ link, meta }: VideoEntry): Promise<[string, ServerRecord]> {
    const { peertubeHandler } = platform.app;
    if (!peertubeHandler) throw new Error("this page knows no video servers");
    return [link, await peertubeHandler.getDirectVideoInfo({ id: meta.id }, { host: meta.host_name })];
  }

  return {
    youtube: withPreviewOnly,
    vimeo: withPreviewOnly,
    ipfs: withPreviewOnly,
    bitchute: (entries) => Promise.all(entries.map(loadFromBitchute)),
    peertube: (entries, update = false) => loadFromProxy(entries, { update }),
    common: (entries) => loadFromProxy(entries),
    peertubeStream: async (entries) =>
      addServerRecords(Object.fromEntries(await Promise.all(entries.map(loadFromServer))), entries),
  } satisfies Record<string, Service>;
}
