/** Links to videos, by the service that shows them. */
import { settings } from "#shared/config/settings";
import { isInDomains } from "#shared/lib/text/domains";

export interface VideoRecord {
  /** Null for a link to no known service. */
  type: "peertube" | "youtube" | "vimeo" | "bitchute" | "brighteon" | "ipfs" | null;
  url: string;
  id: string | null;
  /** The video server of a PeerTube link. */
  host_name: string | null;
  subType: "peertubeStream" | "common" | null;
}

const NUMBER = /^\d*$/;
const UUID = /^[\da-f]{8}-[\da-f]{4}-[1-5][\da-f]{3}-[89ab][\da-f]{3}-[\da-f]{12}$/i;
const IPFS_ID = /ipfs\/([\dA-z]+)/;

/** All fields are empty if the text is no link, or the link has no video. */
export function parseVideo(link?: string | null): VideoRecord | Partial<VideoRecord> {
  const isPeertube = link?.startsWith("peertube:");
  const address = isPeertube ? link!.replace("peertube:", "http:") : link;
  const parsed = address && URL.parse(address);
  if (!parsed) return {};

  const { youtube, youtubeShort, vimeo, vimeoPlayer, bitchute, brighteon } = settings.videoHosts;
  const { hostname, pathname, searchParams } = parsed;
  const isOn = (site: string) => isInDomains(hostname, [site]);
  const path = pathname.slice(1);
  const parts = path.split("/");
  const record = (type: VideoRecord["type"], id: string | null = null, more: Partial<VideoRecord> = {}) => {
    return { type, url: address, id, host_name: null, subType: null, ...more };
  };

  if (isPeertube) {
    const isStream = path.includes("stream");
    const subType = isStream ? "peertubeStream" : "common";
    return record("peertube", isStream ? parts[0] : path, { host_name: hostname, subType });
  }
  if (isOn(youtube)) {
    const id = path.includes("watch") ? searchParams.get("v") : path.includes("shorts") ? parts[1] : null;
    return record("youtube", id, id ? { url: `https://${youtubeShort}/${id}` } : {});
  }
  if (isOn(youtubeShort)) return record("youtube", path);
  if (isOn(vimeoPlayer)) return record("vimeo", parts[1]);
  if (isOn(vimeo)) return NUMBER.test(path) ? record("vimeo", path) : record(null);
  if (isOn(bitchute)) return record("bitchute", parts[1]);
  if (isOn(brighteon)) return UUID.test(path) ? record("brighteon", path) : {};
  if (pathname.includes("/ipfs/")) {
    const id = IPFS_ID.exec(pathname)?.[1];
    return id && searchParams.get("type") === "video" ? record("ipfs", id) : {};
  }
  return record(null);
}

/** The URL of a preview picture, if it can be derived from the link. */
export function videoImage(link?: string | Partial<VideoRecord> | null): string | undefined {
  const { type, id } = typeof link === "string" ? parseVideo(link) : (link ?? {});
  const { youtubePictures, vimeoPictures } = settings.videoHosts;
  if (type === "youtube" && id) return `https://${youtubePictures}/vi/${id}/mqdefault.jpg`;
  return type === "vimeo" && id ? `https://${vimeoPictures}/${id}.jpg` : undefined;
}
