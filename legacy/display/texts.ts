/** Cleans texts of other users before pages show them. */
import { trimHtml } from "../lib/format";
import { trimrn } from "#entities/platform/lib/text";
import { clearStringXss } from "../lib/index";

/** Removes tags and escapes special characters. Returns an empty text for an article's content, which is an object. */
export const clean = (text: unknown): string => (typeof text === "string" ? clearStringXss(text) : "");

export const cleanLine = (text: unknown): string => trimrn(clean(text));

/** The beginning of a cleaned text. */
export const preview = (text: string, length: number): string =>
  trimHtml(text, length).replaceAll(" &hellip;", "...").replaceAll("&hellip;", "...");
