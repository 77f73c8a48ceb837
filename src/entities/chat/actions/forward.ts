import type { ChatDbKit } from "#entities/chat/kit/index";
import { buildCallLinkBody } from "#entities/chat/messages/index";
import type { Submission } from "#entities/chat/outbox/index";
import { useChatStore } from "#entities/chat/store/index";
import type { Forwardable } from "#entities/chat/types";
import type { Origin } from "./describeFile";
import { fitsInOneEvent } from "./fitsInOneEvent";
import { forwardedFile, isMessage } from "./forwardedFile";
import { textSubmission } from "./sendText";
import { removeSharedCopy } from "#shared/native/sharedFile";

/** Sends the messages in their order of time. */
export async function forward(
  messages: readonly Forwardable[],
  toRoomId: string,
  { withSender }: { withSender: boolean },
): Promise<{ succeeded: number; failed: number }> {
  const chat = useChatStore();
  const kit = chat.getDbKit();
  const batchId = crypto.randomUUID();
  const sending: Promise<boolean>[] = [];
  const fail = (error: unknown) => {
    console.warn("[actions] not forwarded:", error);
    return false as const;
  };
  async function store(submission: Submission, source: Forwardable): Promise<true> {
    await kit.send(submission);
    // a file from another application was copied only to be sent once; a message's file belongs to the message
    if (!isMessage(source) && source.fileInfo) await removeSharedCopy(source.fileInfo.url);
    return true;
  }
  for (const message of [...messages].sort((a, b) => (a.timestamp ?? 0) - (b.timestamp ?? 0))) {
    // this name is sent unencrypted, so it must not be the user's own alias for the person
    const { senderId, forwardedFrom = { senderId, senderName: chat.getCanonicalDisplayName(senderId) } } = message;
    const origin = { batchId, ...(withSender && { forwardedFrom }) };
    const submission = await submissionOf(kit, message, toRoomId, origin).catch(fail);
    // not awaited, so that the next message is prepared at once
    if (submission) sending.push(store(submission, message).catch(fail));
  }
  const succeeded = (await Promise.all(sending)).filter(Boolean).length;
  return { succeeded, failed: messages.length - succeeded };
}

/** The copy to send. Undefined for a message that can't be forwarded: deleted, not decrypted, too long, or without its file. */
async function submissionOf(
  kit: ChatDbKit,
  message: Forwardable,
  roomId: string,
  origin: Origin,
): Promise<Submission | undefined> {
  const { type, callLinkInfo, deleted, decryptionStatus, fileInfo, linkPreview } = message;
  if (deleted || decryptionStatus || type === "system") return undefined;
  const to = { roomId, senderId: kit.address };
  if (fileInfo) return await forwardedFile(message, to, origin);
  const content = callLinkInfo ? buildCallLinkBody(callLinkInfo) : message.content.trim();
  if (!content || !fitsInOneEvent(roomId, content, false)) return undefined;
  return textSubmission({ ...to, content, linkPreview, ...origin });
}
