/**
 * Parses the message of a post, which is either a plain text or an article in the JSON of the network's editor. Only the
 * content shows which. Fields named `html` contain unchecked markup of the author.
 */
export interface ListItem {
  html: string;
  items: ListItem[];
}

export type ArticleBlock =
  | { type: "paragraph"; html: string }
  | { type: "header"; html: string; level: number }
  | { type: "list"; isOrdered: boolean; items: ListItem[] }
  | { type: "quote"; html: string; captionHtml: string }
  | { type: "code"; code: string }
  | { type: "image"; url: string; caption: string }
  | { type: "delimiter" }
  | { type: "linkTool"; link: string; title: string; description: string; image: string };

export interface ArticleDocument {
  blocks: ArticleBlock[];
}

export function parseArticle(message: string): ArticleDocument | undefined {
  const text = message.trim();
  if (!text.startsWith("{")) return undefined;
  const blocks = parseBlocks(text) ?? parseBlocks(repairArticleJson(text));
  return blocks && { blocks: blocks.flatMap((block) => readBlock(block) ?? []) };
}

function parseBlocks(json: string): unknown[] | undefined {
  try {
    const { blocks } = JSON.parse(json);
    return Array.isArray(blocks) ? blocks : undefined;
  } catch {
    return undefined;
  }
}

const ESCAPES: Record<string, string> = { "\n": "\\n", "\r": "\\r", "\t": "\\t" };

/**
 * Some clients have stored JSON with unescaped line breaks and quotes. A quote ends a string only if a comma, colon, closing
 * bracket or the end of the JSON follows. Otherwise it is part of the text.
 */
export function repairArticleJson(json: string): string {
  const endOfString = /\s*(?:[,}\]:]|$)/y;
  let repaired = "";
  let isInString = false;
  for (let i = 0; i < json.length; i++) {
    const char = json[i];
    if (char === "\\") {
      repaired += char + (json[++i] ?? "");
    } else if (char === '"') {
      endOfString.lastIndex = i + 1;
      const isPartOfText: boolean = isInString && !endOfString.test(json);
      repaired += isPartOfText ? '\\"' : char;
      isInString = isPartOfText || !isInString;
    } else {
      repaired += (isInString && ESCAPES[char]) || char;
    }
  }
  return repaired;
}

type Fields = Record<string, unknown>;
const fieldsOf = (value: unknown): Fields => (value && typeof value === "object" ? (value as Fields) : {});
const textOf = (value: unknown): string => (typeof value === "string" ? value : "");

function readBlock(block: unknown): ArticleBlock | undefined {
  const { type, data: stored } = fieldsOf(block);
  const data = fieldsOf(stored);
  const html = textOf(data.text);
  switch (type) {
    case "paragraph":
      return { type, html };
    case "header":
      return { type, html, level: headerLevel(data.level) };
    case "list":
      return { type, isOrdered: data.style === "ordered", items: readItems(data.items) };
    case "quote":
      return { type, html, captionHtml: textOf(data.caption) };
    case "code":
      return { type, code: textOf(data.code) };
    case "image":
      return { type, url: textOf(fieldsOf(data.file).url), caption: textOf(data.caption) };
    case "delimiter":
      return { type };
    case "linkTool": {
      const meta = fieldsOf(data.meta);
      const image = textOf(fieldsOf(meta.image).url);
      return { type, link: textOf(data.link), title: textOf(meta.title), description: textOf(meta.description), image };
    }
    default:
      return undefined;
  }
}

export function headerLevel(value: unknown): number {
  const level = Math.floor(Number(value));
  return Number.isFinite(level) ? Math.min(Math.max(level, 1), 6) : 2;
}

const MAX_LIST_DEPTH = 8;

/** Older versions of the editor store items as texts, newer ones as objects with nested lists. */
const readItems = (items: unknown, depth = 1): ListItem[] =>
  !Array.isArray(items) || depth > MAX_LIST_DEPTH
    ? []
    : items.map((item) => {
        const { content, items: inner } = fieldsOf(item);
        return { html: textOf(item) || textOf(content), items: readItems(inner, depth + 1) };
      });
