import { buildCallLinkBody } from "#entities/chat/messages/index";
import { useChatStore } from "#entities/chat/store/index";
import type { Forwardable } from "#entities/chat/types";
import { fitsInOneEvent } from "./fitsInOneEvent";
import { sendText, storeText } from "./sendText";

/** Nothing for what has no text that others could read. */
function textOf({ type, content, callLinkInfo, deleted, decryptionStatus, fileInfo }: Forwardable): string | undefined {
  if (deleted || decryptionStatus || type === "system" || fileInfo) return undefined;
  return callLinkInfo ? buildCallLinkBody(callLinkInfo) : content.trim();
}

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

  for (const message of [...messages].sort((a, b) => (a.timestamp ?? 0) - (b.timestamp ?? 0))) {
    const { senderId, forwardedFrom = { senderId, senderName: chat.getDisplayName(senderId) }, linkPreview } = message;
    const content = textOf(message);
    try {
      if (!content || !fitsInOneEvent(toRoomId, content, false)) throw new Error(`nothing to forward of ${message.id}`);
      const origin = withSender ? { forwardedFrom } : {};
      await storeText(kit, { roomId: toRoomId, content, linkPreview, ...origin });
      result.succeeded++;
    } catch (error) {
      console.warn("[actions] not forwarded:", error);
      result.failed++;
    }
  }
  return result;
}
