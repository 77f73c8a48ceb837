/** Converts posts to plain text, for previews and the clipboard. */
import { parseArticle, type ArticleBlock, type ListItem } from "./document";

const ENTITIES: Record<string, string> = {
  "&nbsp;": " ",
  "&amp;": "&",
  "&lt;": "<",
  "&gt;": ">",
  "&quot;": '"',
  "&#39;": "'",
  "&apos;": "'",
};

/**
 * The expressions don't allow "<" inside a tag, and an unclosed script extends to the end, as in a browser. Otherwise a text
 * full of unclosed tags would block the page for minutes.
 */
export const stripTags = (html: string): string =>
  html
    .replace(/<(script|style)\b(?:[^]*?<\/\1\b[^<>]*>|[^]*)/gi, "")
    .replace(/<br\b[^<>]*>/gi, "\n")
    .replace(/<[^<>]*>/g, "")
    .replace(/&(?:nbsp|amp|lt|gt|quot|#39|apos);/g, (entity) => ENTITIES[entity])
    .trim();

/** Counts code points, since most emoji have two code units. */
export function truncateText(text: string, max: number): string {
  if (text.length <= max) return text;
  const characters = [...text];
  return characters.length > max ? `${characters.slice(0, max).join("")}...` : text;
}

const listLines = (items: ListItem[], isOrdered: boolean): string[] =>
  items.flatMap(({ html, items: inner }, i) => {
    const text = stripTags(html);
    return [...(text ? [`${isOrdered ? `${i + 1}.` : "•"} ${text}`] : []), ...listLines(inner, isOrdered)];
  });

function linesOf(block: ArticleBlock): string[] {
  switch (block.type) {
    case "paragraph":
    case "header":
      return [stripTags(block.html)];
    case "list":
      return listLines(block.items, block.isOrdered);
    case "quote": {
      const [text, caption] = [stripTags(block.html), stripTags(block.captionHtml)];
      return text ? [`«${text}»${caption && ` — ${caption}`}`] : [];
    }
    case "code":
      return [block.code];
    case "image":
      return [stripTags(block.caption)];
    case "linkTool":
      return [stripTags(block.title) || block.link];
    case "delimiter":
      return [];
  }
}

/** The whole text of a post. */
export function articleText(message: string): string {
  const lines = parseArticle(message)?.blocks.flatMap(linesOf);
  return lines?.filter(Boolean).join("\n") ?? message;
}

export const articlePreviewText = (message: string, length: number): string =>
  truncateText(articleText(message), length);
