/** Parses links to videos on external services. */
import { settings } from "#shared/config/settings";
import { isInDomains } from "#shared/lib/text/domains";

export interface VideoLink {
  type: "youtube" | "vimeo" | "peertube";
  id: string;
  /** The page of the video, for opening in a browser. */
  pageUrl: string;
  embedUrl: string;
  /** Empty if it has to be requested from the service. */
  thumbUrl: string;
  /** For requesting the details of a PeerTube video. */
  apiUrl?: string;
}

function youtubeId({ hostname, pathname, searchParams }: URL): string | undefined {
  const { youtube, youtubeShort } = settings.videoHosts;
  let id: string | null | undefined;
  if (isInDomains(hostname, [youtubeShort])) id = pathname.slice(1);
  else if (!isInDomains(hostname, [youtube])) return undefined;
  else if (pathname === "/watch") id = searchParams.get("v");
  else id = /^\/(?:embed|shorts)\/(.*)/.exec(pathname)?.[1];
  return /^[\w-]{11}/.exec(id ?? "")?.[0];
}

function readVideo(url: URL, isPeerTube: boolean): VideoLink | undefined {
  const { vimeo, youtubePlayer, youtubePictures, vimeoPlayer } = settings.videoHosts;
  const { origin, hostname, pathname, href: pageUrl } = url;

  let id = youtubeId(url);
  if (id) {
    const thumbUrl = `https://${youtubePictures}/vi/${id}/hqdefault.jpg`;
    return { type: "youtube", id, pageUrl, embedUrl: `https://${youtubePlayer}/embed/${id}`, thumbUrl };
  }

  id = isInDomains(hostname, [vimeo]) ? /^\/(\d+)/.exec(pathname)?.[1] : undefined;
  if (id) return { type: "vimeo", id, pageUrl, embedUrl: `https://${vimeoPlayer}/video/${id}`, thumbUrl: "" };

  id = isPeerTube ? /^\/([0-9a-f-]+)(?:\/|$)/.exec(pathname)?.[1] : undefined;
  if (!id) return undefined;
  return {
    type: "peertube",
    id,
    pageUrl: `${origin}/videos/watch/${id}`,
    embedUrl: `${origin}/videos/embed/${id}`,
    thumbUrl: "",
    apiUrl: `${origin}/api/v1/videos/${id}`,
  };
}

/** Returns the first link to a video in the text, with or without a protocol. */
export function parseVideoUrl(text: string): VideoLink | undefined {
  for (const word of text.split(/\s+/)) {
    const [, scheme = "", address] = /^(?:(.*?):\/\/)?(.*)$/.exec(word)!;
    const url = URL.parse(`https://${address}`);
    const video = url && readVideo(url, scheme.endsWith("peertube"));
    if (video) return video;
  }
  return undefined;
}
