/** Finds links in messages, checks that they are safe, and recognises links to posts of the social network. */
import { LINK_PATTERN, POST_ID_PATTERN, POST_LINK_HOSTS, UNSAFE_URL_SCHEMES } from "./text";

export interface PostLinkInfo {
  txid: string;
  commentId?: string;
  isVideo: boolean;
}

const APP_SCHEME = "merelin://";

function readUrl(address: string): URL | undefined {
  try {
    return new URL(address);
  } catch {
    return undefined;
  }
}

const readPostId = (value?: string | null): string | undefined => {
  const id = value?.toLowerCase();
  return id && POST_ID_PATTERN.test(id) ? id : undefined;
};

export function parsePostLink(address: string): PostLinkInfo | undefined {
  const url = readUrl(address.replace(APP_SCHEME, () => `https://${POST_LINK_HOSTS[0]}/`));
  if (!url || !POST_LINK_HOSTS.includes(url.hostname) || !/^\/(post|index)$/.test(url.pathname)) return undefined;
  const parameters = url.searchParams;
  const txid = readPostId(parameters.get("s") ?? parameters.get("v"));
  if (!txid) return undefined;
  const commentId = readPostId(parameters.get("c")) ?? readPostId(/^#comment-(.*)$/.exec(url.hash)?.[1]);
  const isVideo = url.pathname === "/index" || parameters.has("v") || parameters.get("video") === "1";
  return { txid, ...(commentId && { commentId }), isVideo };
}

/** Removes punctuation and brackets that follow a link in a text but don't belong to it. */
export function trimLink(link: string): string {
  const hasOpeningBracket = link.includes("(");
  let end = link.length;
  while (".,;:!?…'\"’”»。，、！？،؟۔।".includes(link[end - 1]) || (!hasOpeningBracket && link[end - 1] === ")")) end--;
  return link.slice(0, end);
}

/** Scripts in which no space follows a foreign word: Thai to Burmese, Khmer, Japanese to Korean. */
const UNSPACED = /[\u0e00-\u109f\u1780-\u17ff\u3040-\ud7ff]/;

/**
 * The first web address in a text, for the link preview. Empty if there is none, or if words of the message may follow it
 * without a space: the home server would see them.
 */
export function firstLink(text: string): string {
  const link = trimLink(text.match(LINK_PATTERN)?.find((address) => address.startsWith("http")) ?? "");
  return UNSPACED.test(link) ? "" : link;
}

/** The address that a link written in a message opens. */
export const linkTarget = (address: string) => (address.startsWith("www.") ? `https://${address}` : address);

/** Addresses in the user's own device and network. */
const PRIVATE_HOST =
  /^(localhost|\[::1?\]|(10|127)\.\d+\.\d+\.\d+|192\.168\.\d+\.\d+|172\.(1[6-9]|2\d|3[01])\.\d+\.\d+)$/;

/** Whether an address from a message may be shown as a link. */
export function isSafeUrl(address: string): boolean {
  if (!address || UNSAFE_URL_SCHEMES.test(address)) return false;
  const url = readUrl(linkTarget(address));
  return !!url && /^https?:$/.test(url.protocol) && !PRIVATE_HOST.test(url.hostname);
}
