import { useChatStore } from "#entities/chat/store/index";
import { ENCRYPTED_PLACEHOLDER, type DisplayMessage, type FileSecrets } from "#entities/chat/types";
import { hexEncodeName } from "#entities/platform/hexName";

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

/** The list asks for each row again and again, and the keys for a large group are long. */
const sealedForOthers = new WeakMap<FileSecrets, boolean>();

/** Who has left and come back can open what was sent before they left: it is for them, too. */
function isForOthers({ senderId, fileInfo }: DisplayMessage): boolean {
  const secrets = fileInfo?.secrets;
  if (!secrets?.keys) return false;
  const { accountAddress } = useChatStore();
  if (senderId === accountAddress) return false;
  let isIt = sealedForOthers.get(secrets);
  if (isIt === undefined) {
    try {
      isIt = !atob(secrets.keys).includes(hexEncodeName(accountAddress));
    } catch {
      isIt = false; // whoever opens it reads what is wrong
    }
    sealedForOthers.set(secrets, isIt);
  }
  return isIt;
}

/** Encrypted for those who were in the room when the account was not: trying again is of no use. */
export const isFromBefore = (message: DisplayMessage, joinedAt = 0): boolean =>
  message.timestamp < joinedAt && (!!message.decryptionStatus || isForOthers(message));

/** Notes on what happened in the room; they stand between the bubbles. */
export const isSystemLine = ({ type, callInfo }: DisplayMessage): boolean => type === "system" && !callInfo;
