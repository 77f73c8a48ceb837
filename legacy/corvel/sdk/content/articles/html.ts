/** Reads HTML articles of the first editor. A parsed document runs no scripts and loads nothing. */
import type { OldContent } from "./types";

const MAX_URL_LENGTH = 1000;

const parse = (html: string): Document => new DOMParser().parseFromString(html, "text/html");

export const getImages = (html: string): string[] =>
  [...parse(html).querySelectorAll(".medium-insert-images img")]
    .map((image) => image.getAttribute("src") ?? "")
    .filter((url) => url && url.length < MAX_URL_LENGTH);

export const getVideos = (html: string): { type: string; id: string }[] =>
  [...parse(html).querySelectorAll(".js-player[data-plyr-provider][data-plyr-embed-id]")].map((player) => ({
    type: player.getAttribute("data-plyr-provider")!,
    id: player.getAttribute("data-plyr-embed-id")!,
  }));

/** Replaces each video player by a placeholder, from which the page creates a new player. */
export function lightVideo(content: OldContent): OldContent {
  for (const element of Object.values(content)) {
    const page = parse(element.value);
    for (const video of page.querySelectorAll(".plyrvideo")) {
      const player = page.createElement("div");
      player.className = "js-player";
      player.setAttribute("data-plyr-provider", video.getAttribute("provider") ?? "");
      player.setAttribute("data-plyr-embed-id", video.getAttribute("eid") ?? "");
      video.replaceChildren(player);
    }
    element.value = page.body.innerHTML;
  }
  return content;
}
