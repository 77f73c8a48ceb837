import { trimLink } from "#entities/chat/messages/index";
import type { DisplayMessage } from "#entities/chat/types";

const LINK_PATTERN = /(?:https?:\/\/|www\.)[^\s<>]+/g;
const UNREADABLE_LENGTH = 30;

export const linksIn = (text: string): string[] => text.match(LINK_PATTERN) ?? [];

export interface LinkItem {
  url: string;
  timestamp: number;
  message: DisplayMessage;
}

/** Each link once, where it was written last. `messages`: the newest first. */
export function collectLinks(messages: readonly DisplayMessage[]): LinkItem[] {
  const items = new Map<string, LinkItem>();
  for (const message of messages) {
    const { content, timestamp } = message;
    for (const url of linksIn(content)) if (!items.has(url)) items.set(url, { url, timestamp, message });
  }
  return [...items.values()];
}

export const linkAddress = (link: string): string => trimLink(link.startsWith("www.") ? `https://${link}` : link);

export const linkHost = (link: string): string =>
  URL.parse(linkAddress(link))?.hostname || link.slice(0, UNREADABLE_LENGTH);
