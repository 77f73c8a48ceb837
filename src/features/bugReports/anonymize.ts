/** Removes people, rooms, devices and tokens from error messages and the like, since reports are public. */
import { CHAIN_ADDRESS_PATTERN } from "#entities/platform/chainAddress";

const REMOVED = "…";
const address = CHAIN_ADDRESS_PATTERN.source.slice(1, -1);
const byte = String.raw`(?:25[0-5]|2[0-4]\d|1?\d?\d)`;

const REPLACEMENTS: [RegExp, string][] = [
  // of a URL only the protocol and host remain, without user name and password
  [/([a-z][\w+.-]*:\/\/)(?:[^\s/?#"'<>]*@)?([^\s/?#"'<>]*)[/?#][^\s"'<>]*/gi, `$1$2/${REMOVED}`],
  [/([a-z][\w+.-]*:\/\/)[^\s/?#"'<>]*@/gi, "$1"],
  // Matrix ids and aliases, also encoded in a path
  [/(?:[@!#$]|%(?:40|21|23|24))[^\s:"'<>%]+(?::|%3A)[\w.:-]*\w/gi, REMOVED],
  [/(?:[!$]|%2[14])[\w-]{20,}/g, REMOVED],
  [new RegExp(address, "g"), REMOVED],
  [/[\da-f]{32,}/gi, REMOVED],
  // tokens, keys and the like
  [/(?=[\w-]*\d)[\w-]{28,}/g, REMOVED],
  // "Chrome/156.0.0.0" is a version
  [new RegExp(String.raw`(?<![\w.]|\w/)(?:${byte}\.){3}${byte}(?![\w.]*\w)`, "g"), REMOVED],
  [/(?<![\w:])(?:(?:[\da-f]{1,4}:){7}[\da-f]{1,4}|(?=[\da-f:]*::)[\da-f:]{3,}(?:[\d.]*\d)?)(?![\w:])/gi, REMOVED],
];

/** Reports have no space for more, and longer texts would block the page. */
const MAX_LENGTH = 10_000;

/** Cuts at a word, since the expressions would not match half an id. */
const cut = (text: string) => text.slice(0, Math.max(text.lastIndexOf(" ", MAX_LENGTH), 0)) + REMOVED;

export const anonymize = (text: string): string =>
  REPLACEMENTS.reduce(
    (rest, [found, replacement]) => rest.replace(found, replacement),
    text.length > MAX_LENGTH ? cut(text) : text,
  );
