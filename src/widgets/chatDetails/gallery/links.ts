import { isSafeUrl, LINK_PATTERN, trimLink } from "#entities/chat/messages/index";
import type { DisplayMessage } from "#entities/chat/types";

export interface LinkItem {
  url: string;
  timestamp: number;
  message: DisplayMessage;
}

export const linkAddress = (link: string): string => trimLink(link.startsWith("www.") ? `https://${link}` : link);
export const linkHost = (link: string): string => new URL(linkAddress(link)).hostname;

/** The links that the conversation itself shows as links. */
export const linksIn = (text: string): string[] =>
  (text.match(LINK_PATTERN) ?? []).filter((link) => isSafeUrl(linkAddress(link)));

/** Each link once, with the newest message that contains it. `messages` has the newest first. */
export function collectLinks(messages: readonly DisplayMessage[]): LinkItem[] {
  const items = new Map<string, LinkItem>();
  for (const message of messages) {
    const { content, timestamp } = message;
    for (const url of linksIn(content)) if (!items.has(url)) items.set(url, { url, timestamp, message });
  }
  return [...items.values()];
}
