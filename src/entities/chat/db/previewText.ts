import { textOf } from "#entities/chat/messages/index";
import type { LocalMessage, MessageType } from "#entities/chat/types";
import { transferPreview } from "./messageText";

/** Stored for messages without text. The room list translates them. */
export const PREVIEW_PLACEHOLDERS: Partial<Record<MessageType, string>> = {
  image: "[photo]",
  video: "[video]",
  audio: "[voice message]",
  videoCircle: "[video message]",
  file: "[file]",
};

/** The text of a room's last message for the room list. */
export function previewText(message: Pick<LocalMessage, "type" | "content" | "transferInfo" | "fileInfo">): string {
  const { type, transferInfo, fileInfo } = message;
  if (type === "transfer") return transferPreview(transferInfo);
  const words = type === "file" ? fileInfo?.name : textOf(message);
  return words?.trim() ? words : (PREVIEW_PLACEHOLDERS[type] ?? "[message]");
}
