/** Renders articles of the older client as HTML or plain text, and applies functions to their texts. */
import { clearScripts } from "#entities/platform/lib/cleaning";
import { findAndReplaceLink } from "../lib/findLinks";
import { cleanText, escapeHtml } from "./clean";
import { fieldMappers, type MapText } from "./fields";
import { imageExtractors, type ImageExtractor } from "./images";
import { blockParsers, errorBlock } from "./parsers";
import type { Article, Block, LinkChecker, Parser } from "./types";

const DOCUMENTATION = "https://editorjs.io/saving-data/";

function missingParser(type: string): Error {
  const text = `The Parser function of type "${escapeHtml(type)}" is not defined. \n\n`;
  return new Error(`${text}  Define your custom parser functions as: ${DOCUMENTATION}`);
}

/** Ignores inherited properties, since a block's type may be any text. */
const entryOf = <T>(table: Record<string, T>, type: string): T | undefined =>
  Object.hasOwn(table, type) ? table[type] : undefined;

const plainText = ({ type, data }: Block): string =>
  (type === "paragraph" ? "\n\n" : "") + (data?.text ? `${data.text} ` : "");

/** A damaged block must not prevent the others from being read. */
function tryRead<T>(read: () => T, fallback: T): T {
  try {
    return read();
  } catch (error) {
    console.warn("[article] a block can't be read:", error);
    return fallback;
  }
}

/**
 * Returns a factory for renderers. It accepts additional parsers, which may replace the built-in ones. The older client calls
 * it by this global name. "edjs" is the editor in which its articles were written.
 */
export const edjsHTMLCnt =
  (_: unknown, app: LinkChecker = {}) =>
  (customParsers: Record<string, Parser & ImageExtractor> | null = {}) => {
    const parsers: Record<string, Parser> = { ...blockParsers(app), ...customParsers };
    const extractors: Record<string, ImageExtractor> = { ...imageExtractors, ...customParsers };

    const parseBlock = (block: Block): string | Error =>
      tryRead(() => entryOf(parsers, block.type)?.(block), errorBlock(block.type)) ?? missingParser(block.type);

    const validate = ({ blocks }: Article): string[] =>
      [...new Set(blocks.map(({ type }) => type))].filter((type) => !entryOf(parsers, type));

    const apply = (article: Article, mapText: MapText = (text) => text): Article => ({
      ...article,
      blocks: article.blocks.map(({ type, id, data }) => ({
        type,
        id,
        data: tryRead(() => entryOf(fieldMappers, type)?.(data, mapText), data) ?? { ...data },
      })),
    });

    return {
      parseBlock,
      validate,
      apply,
      parse: ({ blocks }: Article): string => `<div class="article_body">${blocks.map(parseBlock).join("")}</div>`,
      parseStrict(article: Article): (string | Error)[] {
        const missing = validate(article);
        if (missing.length) throw new Error(`Parser Functions missing for blocks: ${missing.join(",")}`);
        return article.blocks.map(parseBlock);
      },
      text: ({ blocks }: Article): string =>
        cleanText(clearScripts(findAndReplaceLink(blocks.map(plainText).join(""), true))),
      words(article: Article): number {
        let count = 0;
        apply(article, (text) => {
          count += String(text ?? "").split(/\s+/).length;
          return text;
        });
        return count;
      },
      getallimages: ({ blocks }: Article): string[] =>
        blocks.flatMap((block) => tryRead(() => entryOf(extractors, block.type)?.(block), []) ?? []),
    };
  };
