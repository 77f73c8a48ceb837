import { superXSS } from "../lib/index";

const ALLOWED = {
  a: ["href", "title", "target"],
  ...Object.fromEntries(["br", "b", "span", "figure", "figcaption", "i"].map((tag) => [tag, ["style"]])),
  img: ["src"],
  div: ["data-player-provider", "data-player-embed-id"],
  ...Object.fromEntries(
    "p ul ol li h1 h2 h3 h4 h5 em u blockquote strong strike".split(" ").map((tag): [string, string[]] => [tag, []]),
  ),
  picture: ["img-type"],
  source: ["srcset", "type"],
};

/** Keeps only the tags and attributes that articles may have. Links get attributes that make the client warn before it opens them. */
export const cleanMarkup = (html: unknown): string =>
  typeof html === "string"
    ? superXSS(html, { whiteList: ALLOWED, stripIgnoreTag: true }).replace(
        /<a\b([^>]*)>/g,
        `<a$1 shelllink="_system" donottrust="true">`,
      )
    : "";

/** Removes all tags except pictures, which lose their address. */
export const cleanText = (html: string): string => superXSS(html, { whiteList: { img: [] }, stripIgnoreTag: true });

const ESCAPES: Record<string, string> = { "&": "&amp;", "<": "&lt;", ">": "&gt;", '"': "&quot;", "'": "&#39;" };
export const escapeHtml = (text: unknown): string =>
  String(text ?? "").replace(/[&<>"']/g, (character) => ESCAPES[character]);
