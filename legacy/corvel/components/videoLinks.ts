/** Normalizes video links: all links to the same video get the same form, under which it is stored and looked up. */
import { settings } from "#shared/config/settings";
import { parseVideo } from "../../lib/index";

type Video = ReturnType<typeof parseVideo>;
type Normalize = (link: string, video: Video) => Pick<Video, "url" | "id">;

const isPlayer = (link: string): boolean => link.includes("player");

const NORMALIZERS: Partial<Record<string, Normalize>> = {
  peertube: (_link, { host_name, id }) => ({ url: `peertube://${host_name}/${id}` }),
  youtube(link) {
    const id = link.includes("watch") && !link.includes("@") && URL.parse(link)?.searchParams.get("v");
    return id ? { url: `https://${settings.videoHosts.youtubeShort}/${id}`, id } : {};
  },
  vimeo: (link, { id }) =>
    id && !isPlayer(link) ? { url: `https://${settings.videoHosts.vimeoPlayer}/video/${id}?portrait=0` } : {},
  bitchute(link) {
    if (isPlayer(link)) return {};
    const url = link.replace(/\/$/, "");
    const id = url.slice(url.lastIndexOf("/") + 1);
    const isVideo = id.length > 1 && !link.includes("?");
    return isVideo ? { url: `https://${settings.videoHosts.bitchute}/video/${id}/`, id } : { url };
  },
  brighteon: (link, { id }) =>
    isPlayer(link) || link.includes("embed") ? {} : { url: `https://${settings.videoHosts.brighteon}/embed/${id}` },
};

/** Without a type if the text isn't a link to a video. */
export function parseUrl(link?: string | null): Video {
  const secure = (link ?? "").replace("http:", "https:").replace("http//", "https://");
  const video = parseVideo(secure);
  return video.type ? { ...video, url: secure, ...NORMALIZERS[video.type]?.(secure, video) } : video;
}
