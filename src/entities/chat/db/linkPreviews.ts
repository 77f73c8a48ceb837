import { firstLink } from "#entities/chat/messages/index";
import type { LinkPreview } from "#entities/chat/types";
import type { ChatDatabase } from "./database";

export type FetchPreview = (url: string) => Promise<LinkPreview | null | undefined>;

/** An edit may have taken the link out. */
export const previewAfterEdit = (linkPreview: LinkPreview | undefined, text: string): LinkPreview | undefined =>
  linkPreview && firstLink(text) === linkPreview.url ? linkPreview : undefined;

/** Stores the preview of a text's first link. It is an extra: a failure is not repeated. */
export async function storeLinkPreview(
  db: ChatDatabase,
  fetchPreview: FetchPreview,
  message: { clientId: string; content: string },
): Promise<void> {
  const url = firstLink(message.content);
  if (!url) return;
  try {
    const linkPreview = await fetchPreview(url);
    if (!linkPreview) return;
    const rows = db.messages.where("clientId").equals(message.clientId);
    await rows.modify((row) => void (row.linkPreview = previewAfterEdit(linkPreview, row.content)));
  } catch {
    // no preview then
  }
}
