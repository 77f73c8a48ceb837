import { ENCRYPTED_PLACEHOLDER, type DisplayMessage } from "#entities/chat/types";

export type MessageForm = "deleted" | "sealed" | "media" | "poll" | "transfer" | "callLink" | "call" | "text";

const MEDIA = new Set(["image", "videoCircle", "video", "audio", "file"]);

/** How a message is drawn. What lacks its details is shown as text. */
export function formOf(message: DisplayMessage): MessageForm {
  const { type } = message;
  if (message.deleted) return "deleted";
  if (message.decryptionStatus || message.content === ENCRYPTED_PLACEHOLDER) return "sealed";
  if (message.fileInfo && MEDIA.has(type)) return "media";
  if (message.pollInfo && type === "poll") return "poll";
  if (message.transferInfo && type === "transfer") return "transfer";
  if (message.callLinkInfo && type === "callLink") return "callLink";
  return message.callInfo ? "call" : "text";
}

/** Encrypted for those who were in the room when the account was not: trying again is of no use. */
export const isFromBefore = ({ decryptionStatus, timestamp }: DisplayMessage, joinedAt = 0): boolean =>
  !!decryptionStatus && timestamp < joinedAt;

/** Notes on what happened in the room; they stand between the bubbles. */
export const isSystemLine = ({ type, callInfo }: DisplayMessage): boolean => type === "system" && !callInfo;
