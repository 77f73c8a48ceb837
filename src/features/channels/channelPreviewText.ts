import type { Channel } from "#entities/platform/channels/index";
import type { translate } from "#shared/i18n/index";
import { truncate } from "#shared/lib/text/format";

const MAX_LENGTH = 80;

/** The text of a channel's newest post, or its type if it has none. */
export function channelPreviewText({ lastContent }: Channel, t: typeof translate): string {
  if (!lastContent) return "";
  const { caption, message, images, url, type, settings } = lastContent;
  const isArticle = settings?.v === "a"; // its message is structured data
  const text = caption || (isArticle ? "" : message);
  if (text) return truncate(text, MAX_LENGTH, "...");
  if (images?.length) return `📷 ${t("message.photo")}`;
  if (url) return `🎬 ${t("post.video")}`;
  return type === "share" && !isArticle ? `🔁 ${t("channels.repostPreview")}` : `📝 ${t("channels.postPreview")}`;
}
