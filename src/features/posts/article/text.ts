/** Posts as plain text: for cards and the clipboard. */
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
 * The patterns take no "<" inside of a tag, and a script without an end takes all that follows, as in a browser: else a text
 * that is full of them would keep the page busy for minutes.
 */
export const stripTags = (html: string): string =>
  html
    .replace(/<(script|style)\b(?:[^]*?<\/\1\b[^<>]*>|[^]*)/gi, "")
    .replace(/<br\b[^<>]*>/gi, "\n")
    .replace(/<[^<>]*>/g, "")
    .replace(/&(?:nbsp|amp|lt|gt|quot|#39|apos);/g, (entity) => ENTITIES[entity])
    .trim();

/** Counts characters as people see them: most emoji are two units long. */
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
