/** Articles of the older client: as HTML, as plain text, and with every text of theirs changed. */
import { clearScripts } from "#entities/platform/lib/cleaning";
import { findAndReplaceLink } from "../lib/findLinks";
import { cleanText, escapeHtml } from "./clean";
import { walkers, type ChangeField } from "./fields";
import { imageListers, type ImageLister } from "./images";
import { blockParsers, errorBlock } from "./parsers";
import type { Article, Block, LinkJudge, Parser } from "./types";

const DOCUMENTATION = "https://editorjs.io/saving-data/";

function missingParser(type: string): Error {
  const text = `The Parser function of type "${escapeHtml(type)}" is not defined. \n\n`;
  return new Error(`${text}  Define your custom parser functions as: ${DOCUMENTATION}`);
}

/** The member of its own that a table has for a block's type. */
const own = <T>(table: Record<string, T>, type: string): T | undefined =>
  Object.hasOwn(table, type) ? table[type] : undefined;

const plainText = ({ type, data }: Block): string =>
  (type === "paragraph" ? "\n\n" : "") + (data?.text ? `${data.text} ` : "");

/** A block that holds something else than its type says doesn't spoil the others. */
function attempt<T>(read: () => T, instead: T): T {
  try {
    return read();
  } catch (error) {
    console.warn("[article] a block can't be read:", error);
    return instead;
  }
}

/** Gives a factory of renderers. Parsers given to that are used in place of the built-in ones, or beside them. */
export const edjsHTMLCnt =
  (_: unknown, app: LinkJudge = {}) =>
  (more: Record<string, Parser & ImageLister> | null = {}) => {
    const parsers: Record<string, Parser> = { ...blockParsers(app), ...more };
    const listers: Record<string, ImageLister> = { ...imageListers, ...more };

    const parseBlock = (block: Block): string | Error =>
      attempt(() => own(parsers, block.type)?.(block), errorBlock(block.type)) ?? missingParser(block.type);

    const validate = ({ blocks }: Article): string[] =>
      [...new Set(blocks.map(({ type }) => type))].filter((type) => !own(parsers, type));

    const apply = (article: Article, change: ChangeField = (text) => text): Article => ({
      ...article,
      blocks: article.blocks.map(({ type, id, data }) => ({
        type,
        id,
        data: attempt(() => own(walkers, type)?.(data, change), data) ?? { ...data },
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
        blocks.flatMap((block) => attempt(() => own(listers, block.type)?.(block), []) ?? []),
    };
  };
