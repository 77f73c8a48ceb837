import { useChatStore } from "#entities/chat/store/index";
import { ENCRYPTED_PLACEHOLDER, type DisplayMessage, type FileSecrets } from "#entities/chat/types";
import { hexEncodeName } from "#entities/platform/hexName";

export type MessageForm = "deleted" | "encrypted" | "media" | "poll" | "transfer" | "callLink" | "call" | "text";

const MEDIA = new Set(["image", "videoCircle", "video", "audio", "file"]);

/** Which body a message gets. One that lacks its details is shown as text. */
export function formOf(message: DisplayMessage): MessageForm {
  const { type } = message;
  if (message.deleted) return "deleted";
  if (message.decryptionStatus || message.content === ENCRYPTED_PLACEHOLDER) return "encrypted";
  if (message.fileInfo && MEDIA.has(type)) return "media";
  if (message.pollInfo && type === "poll") return "poll";
  if (message.transferInfo && type === "transfer") return "transfer";
  if (message.callLinkInfo && type === "callLink") return "callLink";
  return message.callInfo ? "call" : "text";
}

/** Cached, since the list calls this often and the keys for a large group are long. */
const encryptedForOthers = new WeakMap<FileSecrets, boolean>();

/** Whether the user has no key for a file. After leaving and joining again, they still have those from before. */
function isForOthers({ senderId, fileInfo }: DisplayMessage): boolean {
  const secrets = fileInfo?.secrets;
  if (!secrets?.keys) return false;
  const { accountAddress } = useChatStore();
  if (senderId === accountAddress) return false;
  let isForeign = encryptedForOthers.get(secrets);
  if (isForeign === undefined) {
    try {
      isForeign = !atob(secrets.keys).includes(hexEncodeName(accountAddress));
    } catch {
      isForeign = false; // opening the file shows the error
    }
    encryptedForOthers.set(secrets, isForeign);
  }
  return isForeign;
}

/** Whether the message was encrypted before the user joined the room, so that they will never have its key. */
export const isFromBeforeJoining = (message: DisplayMessage, joinedAt = 0): boolean =>
  message.timestamp < joinedAt && (!!message.decryptionStatus || isForOthers(message));

/** Lines about events in the room, which have no bubble. */
export const isSystemLine = ({ type, callInfo }: DisplayMessage): boolean => type === "system" && !callInfo;
