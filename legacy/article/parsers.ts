/** Renders each type of block as HTML. */
import { isScript, thislink } from "../lib/links";
import { cleanMarkup, escapeHtml } from "./clean";
import { safeImageUrl } from "./images";
import type { BlockData, LinkChecker, Parser } from "./types";

const box = (name: string, content: string) => `<div class="${name}">${content}</div>`;
const icon = (name: string) => `<i class="fas fa-${name}"></i>`;

export const errorBlock = (type: string): string => box("article_error", `Error:${escapeHtml(type)}`);

function list(items: unknown, tag: "ul" | "ol"): string {
  const rows = (Array.isArray(items) ? items : []).map((item) => {
    if (typeof item === "string") return `<li>${cleanMarkup(item)}</li>`;
    if (!item?.content) return "";
    return `<li> ${cleanMarkup(item.content)} </li>${item.items?.length ? list(item.items, tag) : ""}`;
  });
  return `<${tag}>${rows.join("")}</${tag}>`;
}

function image(data: BlockData): string {
  const caption = cleanMarkup(data.caption);
  const flags = ["withBackground", "withBorder", "stretched"].filter((flag) => data[flag]);
  const picture = `<img src="${safeImageUrl(data)}" alt="${escapeHtml(caption)}" />`;
  return box(`article_image ${flags.join(" ")}`, picture + (caption && box("article_image_caption", caption)));
}

function linkTool({ link, meta }: BlockData, app: LinkChecker): string {
  if (!link || typeof link !== "string") return errorBlock("link");
  const href = escapeHtml(link);
  if (app.thislink?.(link) ?? thislink(link)) return `<div class="article_this_embed" href="${href}"></div>`;
  if (isScript(link)) return errorBlock("link");
  const picture = meta?.image?.url;
  const content =
    box("article_link_custom_title", escapeHtml(meta?.title || URL.parse(link)?.host || "Undefined Link")) +
    box("article_link_custom_description", escapeHtml(meta?.description)) +
    box("article_link_custom_href", href);
  return `<a href="${href}" donottrust="true">${box(
    "article_link_custom",
    (picture ? box("article_link_custom_image", `<div class="img" image="${escapeHtml(picture)}"></div>`) : "") +
      box("article_link_custom_content", content),
  )}</a>`;
}

function carousel(images: BlockData): string {
  const pictures = (Array.isArray(images) ? images : []).map(({ url }) => {
    const escaped = escapeHtml(url);
    return `<div class="img" image="${escaped}" i="${escaped}" save="${escaped}"></div>`;
  });
  return box("article_carousel", box("article_carousel_container carousel noswipepnt", pictures.join("")));
}

export const blockParsers = (app: LinkChecker): Record<string, Parser> => ({
  delimiter: () => box("article_delimiter", icon("asterisk").repeat(3)),
  header: ({ data }) =>
    /^[1-6]$/.test(String(data.level))
      ? `<h${data.level}>${cleanMarkup(data.text)}</h${data.level}>`
      : errorBlock("header"),
  paragraph: ({ data }) => `<p>${cleanMarkup(data.text)}</p>`,
  list: ({ data }) => box("article_list", list(data.items, data.style === "unordered" ? "ul" : "ol")),
  image: ({ data }) => image(data),
  quote: ({ data }) =>
    box(
      "article_quote",
      box("article_quote_text", cleanMarkup(data.text)) + box("article_quote_author", `${cleanMarkup(data.caption)} `),
    ),
  code: ({ data }) => `<pre><code>${escapeHtml(data.code)}</code></pre>`,
  embed: ({ data: { service, embed } }) =>
    service === "youtube" || service === "vimeo"
      ? `<div class="js-player-ini" data-player-provider="${service}" data-player-embed-id="${escapeHtml(embed)}"></div>`
      : box("unsupportedplayer", "Only Youtube and Vimeo Embeds are supported right now."),
  warning: ({ data: { title, message } }) =>
    title && message
      ? box(
          "article_warning",
          box("article_warning_icon", icon("exclamation-triangle")) +
            box(
              "article_warning_content",
              box("article_warning_title", cleanMarkup(title)) + box("article_warning_message", cleanMarkup(message)),
            ),
        )
      : errorBlock("warning"),
  carousel: ({ data }) => carousel(data),
  linkTool: ({ data }) => linkTool(data, app),
});
