/** Reports are public. Texts that the application wrote itself may name people, rooms and devices; these are taken out. */
import { CHAIN_ADDRESS_PATTERN } from "#entities/platform/chainAddress";

const GONE = "…";
const address = CHAIN_ADDRESS_PATTERN.source.slice(1, -1);
const byte = String.raw`(?:25[0-5]|2[0-4]\d|1?\d?\d)`;

const REPLACEMENTS: [RegExp, string][] = [
  // of a URL its host stays, without what may stand before it: a name and a password
  [/([a-z][\w+.-]*:\/\/)(?:[^\s/?#"'<>]*@)?([^\s/?#"'<>]*)[/?#][^\s"'<>]*/gi, `$1$2/${GONE}`],
  [/([a-z][\w+.-]*:\/\/)[^\s/?#"'<>]*@/gi, "$1"],
  // people, rooms, their names and messages, also as they stand in a path
  [/(?:[@!#$]|%(?:40|21|23|24))[^\s:"'<>%]+(?::|%3A)[\w.:-]*\w/gi, GONE],
  [/(?:[!$]|%2[14])[\w-]{20,}/g, GONE],
  [new RegExp(address, "g"), GONE],
  [/[\da-f]{32,}/gi, GONE],
  // tokens, keys and the like
  [/(?=[\w-]*\d)[\w-]{28,}/g, GONE],
  // "Chrome/156.0.0.0" is a version
  [new RegExp(String.raw`(?<![\w.]|\w/)(?:${byte}\.){3}${byte}(?![\w.]*\w)`, "g"), GONE],
  [/(?<![\w:])(?:(?:[\da-f]{1,4}:){7}[\da-f]{1,4}|(?=[\da-f:]*::)[\da-f:]{3,}(?:[\d.]*\d)?)(?![\w:])/gi, GONE],
];

/** What a report has no room for anyway. A server's answer of any length would hold up the page. */
const MAX_READ = 10_000;

/** Without its last word, which may be the half of a name. */
const cut = (text: string) => text.slice(0, Math.max(text.lastIndexOf(" ", MAX_READ), 0)) + GONE;

export const anonymous = (text: string): string =>
  REPLACEMENTS.reduce(
    (rest, [found, replacement]) => rest.replace(found, replacement),
    text.length > MAX_READ ? cut(text) : text,
  );
