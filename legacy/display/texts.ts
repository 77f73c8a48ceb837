/** Foreign texts as views may show them. */
import { trimHtml } from "../lib/format";
import { trimrn } from "#entities/platform/lib/text";
import { clearStringXss } from "../lib/index";

/** Without any markup, and safe to stand inside of some. An article's body is no text. */
export const clean = (text: unknown): string => (typeof text === "string" ? clearStringXss(text) : "");

export const cleanLine = (text: unknown): string => trimrn(clean(text));

/** The beginning of a cleaned text. */
export const preview = (text: string, length: number): string =>
  trimHtml(text, length).replaceAll(" &hellip;", "...").replaceAll("&hellip;", "...");
