import { firstLink } from "#entities/chat/messages/index";
import type { LinkPreview } from "#entities/chat/types";
import type { ChatDatabase } from "./database";

export type FetchPreview = (url: string) => Promise<LinkPreview | null | undefined>;

/** The preview if the edited text still has its link. */
export const previewAfterEdit = (linkPreview: LinkPreview | undefined, text: string): LinkPreview | undefined =>
  linkPreview && firstLink(text) === linkPreview.url ? linkPreview : undefined;

/** Fetches and stores the preview of the text's first link. A failure is ignored. */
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
    // the message is shown without a preview
  }
}
