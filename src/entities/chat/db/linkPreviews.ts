import { trimLink } from "#entities/chat/messages/index";
import type { LinkPreview } from "#entities/chat/types";
import type { ChatDatabase } from "./database";

export type FetchPreview = (url: string) => Promise<LinkPreview | null | undefined>;

const PREVIEW_URL_PATTERN = /https?:\/\/[^\s<>]+/;

/** Stores the preview of a text's first link. It is an extra: a failure is not repeated. */
export async function storeLinkPreview(
  db: ChatDatabase,
  fetchPreview: FetchPreview,
  message: { clientId: string; content: string },
): Promise<void> {
  const url = PREVIEW_URL_PATTERN.exec(message.content)?.[0];
  if (!url) return;
  try {
    const linkPreview = await fetchPreview(trimLink(url));
    if (linkPreview) await db.messages.where("clientId").equals(message.clientId).modify({ linkPreview });
  } catch {
    // no preview then
  }
}
