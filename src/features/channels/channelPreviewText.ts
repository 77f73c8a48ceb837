import type { Channel } from "#entities/platform/channels/index";
import type { translate } from "#shared/i18n/index";

const LENGTH = 80;

/** What the newest post says, or what it is. */
export function channelPreviewText({ lastContent }: Channel, t: typeof translate): string {
  if (!lastContent) return "";
  const { caption, message, images, url, type, settings } = lastContent;
  const isArticle = settings?.v === "a"; // its message is no plain text
  const text = caption || (isArticle ? "" : message);
  if (text) return text.length > LENGTH ? `${text.slice(0, LENGTH)}...` : text;
  if (images?.length) return `📷 ${t("message.photo")}`;
  if (url) return `🎬 ${t("post.video")}`;
  return type === "share" && !isArticle ? `🔁 ${t("channels.repostPreview")}` : `📝 ${t("channels.postPreview")}`;
}
