import type { ChatDbKit } from "#entities/chat/kit/index";
import { buildCallLinkBody } from "#entities/chat/messages/index";
import { useChatStore } from "#entities/chat/store/index";
import type { Forwardable } from "#entities/chat/types";
import type { Origin } from "./describeFile";
import { fitsInOneEvent } from "./fitsInOneEvent";
import { forwardFile } from "./forwardFile";
import { sendText, storeText } from "./sendText";

interface Options {
  withSender: boolean;
  /** The user's own words: they go first, as a message of their own. */
  comment?: string;
}

/** Forwards in the order of time. The comment isn't counted. */
export async function forward(
  messages: readonly Forwardable[],
  toRoomId: string,
  { withSender, comment }: Options,
): Promise<{ succeeded: number; failed: number }> {
  const chat = useChatStore();
  const kit = chat.getDbKit();
  const result = { succeeded: 0, failed: 0 };
  if (comment?.trim() && !(await sendText(toRoomId, comment))) return { ...result, failed: messages.length };

  const batchId = crypto.randomUUID();
  for (const message of [...messages].sort((a, b) => (a.timestamp ?? 0) - (b.timestamp ?? 0))) {
    // it leaves in clear: the user's own name for the person stays here
    const { senderId, forwardedFrom = { senderId, senderName: chat.getCanonicalDisplayName(senderId) } } = message;
    const isStored = await forwardOne(kit, message, toRoomId, { batchId, ...(withSender && { forwardedFrom }) }).catch(
      (error) => {
        console.warn("[actions] not forwarded:", error);
        return false;
      },
    );
    if (isStored) result.succeeded++;
    else result.failed++;
  }
  return result;
}

/** False for what others could not read, or what is not to be had. */
async function forwardOne(
  kit: ChatDbKit,
  message: Forwardable,
  roomId: string,
  { batchId, ...origin }: Origin,
): Promise<boolean> {
  const { type, callLinkInfo, deleted, decryptionStatus, fileInfo, linkPreview } = message;
  if (deleted || decryptionStatus || type === "system") return false;
  if (fileInfo) return await forwardFile(kit, message, roomId, { batchId, ...origin });
  const content = callLinkInfo ? buildCallLinkBody(callLinkInfo) : message.content.trim();
  if (!content || !fitsInOneEvent(roomId, content, false)) return false;
  await storeText(kit, { roomId, content, linkPreview, batchId, ...origin });
  return true;
}
