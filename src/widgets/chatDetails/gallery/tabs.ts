import type { TextKey } from "#shared/i18n/index";
import type { DisplayMessage, MessageType } from "#entities/chat/types";
import { linksIn } from "./links";

export const TABS = ["media", "files", "links", "voice"] as const;
export type GalleryTab = (typeof TABS)[number];

export const EMPTY_TEXTS: Record<GalleryTab, TextKey> = {
  media: "chatInfo.noMedia",
  files: "chatInfo.noFiles",
  links: "chatInfo.noLinks",
  voice: "chatInfo.noVoice",
};

const TAB_OF: Partial<Record<MessageType, GalleryTab>> = {
  image: "media",
  video: "media",
  file: "files",
  text: "links",
  audio: "voice",
};

/** The tab that lists the message, if any. */
export function tabOf({ type, deleted, fileInfo, content }: DisplayMessage): GalleryTab | undefined {
  const tab = TAB_OF[type];
  const hasContent = tab === "links" ? linksIn(content).length > 0 : !!fileInfo;
  return !deleted && hasContent ? tab : undefined;
}
