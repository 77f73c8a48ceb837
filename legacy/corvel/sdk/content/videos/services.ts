/** What the services of videos tell, each in its own way. */
import { parseVideo, videoImage } from "../../../../lib/index";
import type { Platform } from "../../../platform";

/** As a video server describes a video, by way of the platform's proxy. */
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
  /** Set by pages: its server is still at work on the video, so what is known of it is soon old. */
  waitTranscoding?: unknown;
}
export interface VideoInformation {
  /** Addresses of pictures. */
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
/** Fails when it knows nothing of any of them. */
export type Service = (entries: VideoEntry[], isProxyToUpdate?: boolean) => Promise<VideoEntry[]>;

/** Records of video servers by video id: one table for the page, which its players read. */
export function serverRecords(): Record<string, ServerRecord> {
  const page = globalThis as { peertubeglobalcache?: Record<string, ServerRecord> };
  return (page.peertubeglobalcache ??= Object.create(null) as Record<string, ServerRecord>);
}

export const addressOn = ({ from }: ServerRecord, path?: string): string | undefined =>
  from && path ? URL.parse(path, `https://${from}`)?.href.match(/^https:.*/)?.[0] : undefined;

/** Live ones, and those from before servers told the shape, are wide. */
const WIDE = 1.78;
const SHAPES_TOLD = new Date(2021, 4, 19);

export function fromServer(records: Record<string, ServerRecord>, entries: VideoEntry[]): VideoEntry[] {
  for (const entry of entries) {
    const original = Object.hasOwn(records, entry.link) && records[entry.link];
    if (!original) continue;
    const { views, viewers, duration, isLive, createdAt } = original;
    if (isLive || (createdAt && new Date(createdAt) < SHAPES_TOLD)) original.aspectRatio = WIDE;
    entry.data = {
      image: addressOn(original, original.previewPath),
      thumbnail: addressOn(original, original.thumbnailPath),
      views,
      viewers,
      duration,
      isLive,
      aspectRatio: original.aspectRatio || 1,
      isCorrect: Boolean(original.uuid),
      original,
    };
    const { id } = entry.meta;
    if (id) serverRecords()[id] = serverRecords()[id.replace("/audio", "")] = original;
  }
  return entries;
}

export function videoServices(platform: Platform) {
  const fromProxy = async (entries: VideoEntry[], options?: object) => {
    const urls = entries.map(({ link }) => link);
    return fromServer(await platform.app.api.fetch("peertube/videos", { urls, ...options }), entries);
  };
  const pictured: Service = async (entries) =>
    entries.map((entry) => ({ ...entry, data: { image: videoImage(entry.meta), views: 0 } }));

  async function fromBitchute(entry: VideoEntry): Promise<VideoEntry> {
    const preview = await platform.sdk.remote.getnew(entry.link.replace("/embed/", "/video/"), "bitchute");
    if (!preview?.video?.as) throw new Error(`no video at ${entry.link}`);
    return { ...entry, data: { views: 0, image: preview.video.preview } };
  }

  async function fromItsServer({ link, meta }: VideoEntry): Promise<[string, ServerRecord]> {
    const { peertubeHandler } = platform.app;
    if (!peertubeHandler) throw new Error("this page knows no video servers");
    return [link, await peertubeHandler.getDirectVideoInfo({ id: meta.id }, { host: meta.host_name })];
  }

  return {
    youtube: pictured,
    vimeo: pictured,
    ipfs: pictured,
    bitchute: (entries) => Promise.all(entries.map(fromBitchute)),
    peertube: (entries, update = false) => fromProxy(entries, { update }),
    common: (entries) => fromProxy(entries),
    peertubeStream: async (entries) =>
      fromServer(Object.fromEntries(await Promise.all(entries.map(fromItsServer))), entries),
  } satisfies Record<string, Service>;
}
