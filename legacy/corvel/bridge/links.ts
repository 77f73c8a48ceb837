/** One form for all links that lead to the same video: it is stored and looked up under that. */
import { settings } from "#shared/config/settings";
import { parseVideo } from "../../lib/index";

type Video = ReturnType<typeof parseVideo>;
type Form = (link: string, video: Video) => Pick<Video, "url" | "id">;

const isPlayer = (link: string): boolean => link.includes("player");

/**
 * A form returns just what differs. An empty object keeps the link and the id that `parseVideo`
 * found.
 */
const FORMS: Partial<Record<string, Form>> = {
  peertube: (_link, { host_name, id }) => ({ url: `peertube://${host_name}/${id}` }),
  youtube(link) {
    // `URL.parse` gives null for a malformed link, so `id` is then undefined and the link stays as
    // it is.
    const id = link.includes("watch") && !link.includes("@") && URL.parse(link)?.searchParams.get("v");
    return id ? { url: `https://${settings.videoHosts.youtubeShort}/${id}`, id } : {};
  },
  vimeo: (link, { id }) =>
    id && !isPlayer(link) ? { url: `https://${settings.videoHosts.vimeoPlayer}/video/${id}?portrait=0` } : {},
  // A link ending in "/abc/" loses its last slash, gives the id "abc" and is rebuilt around it.
  // With a query or an id of one character, just the slash goes.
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

/** Tells nothing of what is no link. */
export function parseUrl(link?: string | null): Video {
  // Repairs "http//host" as well, which lacks its colon. Later spreads win below, so a form's
  // `url` replaces this one.
  const secure = (link ?? "").replace("http:", "https:").replace("http//", "https://");
  const video = parseVideo(secure);
  return video.type ? { ...video, url: secure, ...FORMS[video.type]?.(secure, video) } : video;
}
