import { textOf } from "#entities/chat/messages/index";
import type { LocalMessage, MessageType } from "#entities/chat/types";
import { transferPreview } from "./messageText";

/** What has no words is kept as this, and named when it is shown, in the language of that moment. */
export const PREVIEW_PLACEHOLDERS: Partial<Record<MessageType, string>> = {
  image: "[photo]",
  video: "[video]",
  audio: "[voice message]",
  videoCircle: "[video message]",
  file: "[file]",
};

/** What a room's row keeps of its last message. */
export function previewText(message: Pick<LocalMessage, "type" | "content" | "transferInfo" | "fileInfo">): string {
  const { type, transferInfo, fileInfo } = message;
  if (type === "transfer") return transferPreview(transferInfo);
  const words = type === "file" ? fileInfo?.name : textOf(message);
  return words?.trim() ? words : (PREVIEW_PLACEHOLDERS[type] ?? "[message]");
}
