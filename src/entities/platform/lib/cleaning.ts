/** Sanitises texts of other people before they are stored or shown. */
import { filterXSS, type IFilterXSSOptions } from "xss";
import { trim } from "./text";

/** Repeats the filter until nothing changes, since removing a part may create new markup. */
export function superXSS(text?: string | null, options?: IFilterXSSOptions): string {
  let cleaned = text ?? "";
  let before = -1;
  while (cleaned && cleaned.length !== before) {
    before = cleaned.length;
    cleaned = filterXSS(cleaned, options);
  }
  return cleaned;
}

/** Replaces each "<" that could open a tag by a similar character, so that the text is safe in HTML. */
export const withoutTags = (text: string): string => text.replace(/<(?=[a-z/!?]|$)/gi, "‹");

/** Removes all markup, but not the text between the tags. The result is safe in HTML. */
export const clearStringXss = (text?: string | null): string =>
  withoutTags(String(text ?? "").replace(/<[a-z/!?][^<>]*>/gi, ""));

export const clearScripts = (text: string): string => text.replace(/<script[^>]*>[^<]*<\/script[^>]*>/gi, "");

/** Punctuation added to Unicode since version 6.3. Tags have to be the same in all clients. */
const ADDED = String.raw`\u061D\u09FD\u0A76\u0C77\u0C84\u1B4E\u1B4F\u1B7D-\u1B7F\u2E3C-\u2E3F\u2E41\u2E43-\u2E4F\u2E52-\u2E54\uA8FC`;
const PUNCTUATION = new RegExp(String.raw`[!-/:-@[-^\x60{}~\u166D]|(?![${ADDED}])(?=[\u0080-\uFFFF])\p{Po}`, "gu");

export const clearTagString = (text: string): string =>
  trim(text.slice(0, 25).toLowerCase().replace(PUNCTUATION, "")).replace(/ +/g, "_");
