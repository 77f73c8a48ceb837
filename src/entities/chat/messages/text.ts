import { settings } from "#shared/config/settings";

// Patterns with the flag "g" are only for replaceAll and matchAll: `test` and `exec` would continue after the last match.

/**
 * Chinese and Japanese punctuation ends a link, as no space follows it in these languages. After a non-ASCII character it counts as
 * part of the address, as in "/wiki/你好，李焕英".
 */
export const LINK_PATTERN = /(?:https?:\/\/|www\.)(?:(?!(?<=[!-~])[、-】！-？])[^\s<>])+/g;

/** "@", an address or its hex name, ":" and the name shown. */
export const MENTION_PATTERN = /@(\w{34,68}):([\p{L}\p{M}\p{Join_C}\p{N}_]{1,50})/gu;

export const UNSAFE_URL_SCHEMES = /^\s*(?:javascript|data|vbscript|blob):/i;

export const POST_LINK_HOSTS: readonly string[] = settings.postLinkHosts;

/** For a post id in lower case. */
export const POST_ID_PATTERN = /^[0-9a-f]{64}$/;

const hosts = POST_LINK_HOSTS.map((host) => host.replaceAll(".", "\\.")).join("|");

/** A link to a post of the social network; its group is the post id. */
export const POST_LINK_PATTERN = new RegExp(
  `(?:merelin://|https?://(?:${hosts})/)(?:index|post)\\?` +
    String.raw`(?:\w+=[\w%-]*?&)*[vs]=([0-9a-f]{64})(?:&\w+=[\w%-]*)*(?:#[\w-]+)?`,
  "gi",
);

const ROOM_ID_PATTERN = /^![\w.=+-]+:[A-Za-z0-9.-]+(?::\d+)?$/;

export function isValidRoomId(value: unknown): value is string {
  return typeof value === "string" && ROOM_ID_PATTERN.test(value);
}

/** Returns the name to show for an address or its hex name. */
export type ResolveName = (id: string) => string | null | undefined;

export function renderMentions(text: string | null | undefined, resolveName?: ResolveName): string {
  return (text ?? "").replaceAll(MENTION_PATTERN, (_, id: string, name: string) => `@${resolveName?.(id) || name}`);
}

export interface MessageSegment {
  type: "text" | "link" | "mention" | "merelinLink";
  content: string;
  /** Only for mentions. */
  userId?: string;
  /** Only for links. */
  href?: string;
  /** Only for links to posts, like the fields below. */
  txid?: string;
  commentId?: string;
  isVideo?: boolean;
}

export function resolveMentionSegment(segment: MessageSegment, resolveName: ResolveName): MessageSegment {
  const name = segment.type === "mention" && segment.userId && resolveName(segment.userId);
  return name ? { ...segment, content: `@${name}` } : segment;
}

/** Replaces links to posts in stored quotes, in every language. */
const POST = "📝 Merelin post";

/** For previews and quotes, after `renderMentions`. `name` is the word for a post in the user's language. */
export function replacePostLinks(text: string | null | undefined, name = POST): string {
  return (text ?? "").replaceAll(POST_LINK_PATTERN, POST).replaceAll(POST, name);
}

const NEAR_MS = 60_000;

export function isNearTimestamp(ts: number, reference?: number | null): boolean {
  return reference != null && Math.abs(ts - reference) <= NEAR_MS;
}
