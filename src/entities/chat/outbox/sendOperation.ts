/** Carries out one operation at the home server, and stores the result. */
import { MatrixError } from "matrix-js-sdk";
import {
  escapeTransfer,
  isDeletedMessage,
  WITHOUT_TRACE,
  type MessageRepository,
  type OperationOf,
  type PendingOp,
} from "#entities/chat/db/index";
import type { MatrixClientService } from "#entities/chat/matrix/index";
import { getMediaCache, mediaCacheKey, mediaCategoryOf } from "#entities/chat/media/index";
import type { LocalMessage } from "#entities/chat/types";
import { withTimeout } from "#shared/lib/async/timeout";
import * as contents from "./eventContent";
import { isEditCurrent } from "./edits";
import { MESSAGE_OP_TYPES, type OutboxData } from "./operationQueue";
import { confirmReaction, undoReaction } from "./reactions";
import { checkRecipients, chooseCrypto, type GetRoomCrypto } from "./chooseCrypto";
import { isRefusal } from "./sendFailures";
import type { UploadedAttachment } from "./uploadFile";
import { confirmVote } from "./votes";

export interface Sender extends OutboxData {
  /** The service of the outbox's account. Another account may be active by now. */
  service: MatrixClientService;
  getRoomCrypto: GetRoomCrypto;
  beforeSending?: (roomId: string) => Promise<void>;
}

/** For encryption and sending. A retry is safe, since the transaction id stays the same. */
const SEND_TIMEOUT_MS = 60_000;
const FILE_EVENT_TIMEOUT_MS = 20_000;
/** A message has the time of the device's clock if that of the server was not known. */
const MAX_CLOCK_ERROR_MS = 86_400_000;

export async function sendOperation(sender: Sender, op: PendingOp): Promise<void> {
  const message = MESSAGE_OP_TYPES.includes(op.type) ? await sender.messages.getByClientId(op.clientId) : undefined;
  if (message && !message.eventId) {
    if (isDeletedMessage(message) || message.status === "cancelled") return;
    if (op.lastAttemptAt) message.eventId = await findEarlierAttempt(sender, op, message);
    if (message.eventId && op.type !== "send_file") return sender.messages.confirmSent(op.clientId, message.eventId);
  }
  if (message && !message.eventId) {
    await checkRecipients(sender, op.roomId); // also for unencrypted messages and for files encrypted earlier
    await sender.beforeSending?.(op.roomId);
  }
  if (op.type === "send_file") return sendFile(sender, op, message);
  if (message?.eventId) return; // the sync has returned it already
  await withTimeout(sendWithoutFile(sender, op), SEND_TIMEOUT_MS, "Message send");
}

/** The event id, if the server has received the message although the attempt seemed to fail. */
async function findEarlierAttempt(
  { service }: Sender,
  { roomId, clientId }: PendingOp,
  { timestamp }: LocalMessage,
): Promise<string | null> {
  return (await service.findSentEvent(roomId, clientId, timestamp - MAX_CLOCK_ERROR_MS)) ?? null;
}

async function sendWithoutFile(sender: Sender, op: PendingOp): Promise<void> {
  const { roomId, clientId } = op;
  const { service } = sender;
  switch (op.type) {
    case "send_message":
      return sendText(sender, op);
    case "send_transfer":
      return sendTransfer(sender, op);
    case "edit_message":
      return (await isEditCurrent(sender, op)) ? sendEdit(sender, op) : undefined;
    case "delete_message":
      return deleteMessage(sender, op);
    case "send_reaction":
      return sendReaction(sender, op);
    case "remove_reaction":
      // without an event id, the reaction was never sent
      if (op.payload.reactionEventId.startsWith("$")) await service.redactEvent(roomId, op.payload.reactionEventId);
      return;
    case "send_poll": {
      const content = contents.pollContent(op.payload.question, op.payload.options);
      return sender.messages.confirmSent(clientId, await service.sendPollStart(roomId, content, clientId));
    }
    case "vote_poll": {
      const pollEventId = await knownEventId(sender, op.payload.pollEventId);
      await service.sendPollResponse(roomId, contents.voteContent(pollEventId, op.payload.optionId), clientId);
      return confirmVote(sender, op);
    }
    case "end_poll":
      await service.sendPollEnd(roomId, contents.pollEndContent(op.payload.pollEventId), clientId);
      return;
    default:
      console.warn("[SyncEngine] Unknown operation type:", (op as PendingOp).type);
  }
}

/** `id` is a client id if the message was not sent when the user replied to it or changed it. */
async function findEventId({ messages }: Sender, id: string): Promise<string | null> {
  return id.startsWith("$") ? id : ((await messages.getByClientId(id))?.eventId ?? null);
}

async function knownEventId(sender: Sender, id: string): Promise<string> {
  const eventId = await findEventId(sender, id);
  if (!eventId) throw new Error("The message itself has not been sent");
  return eventId;
}

async function sendText(sender: Sender, { roomId, clientId, payload }: OperationOf<"send_message">): Promise<void> {
  const { replyToEventId, forwardedFrom, noPreview } = payload;
  const text = escapeTransfer(payload.content);
  const crypto = await chooseCrypto(sender, roomId, "syncSendMessage");
  const repliedTo = replyToEventId && (await findEventId(sender, replyToEventId));
  const content = {
    ...(crypto ? await crypto.encryptEvent(text) : contents.plainText(text)),
    ...(repliedTo && contents.replyRelation(repliedTo)),
    ...contents.forwardMark(forwardedFrom),
    ...(noPreview && { no_preview: true }),
  };
  const eventId = await sender.service.sendEncryptedText(roomId, content, clientId);
  await sender.messages.confirmSent(clientId, eventId);
}

async function sendTransfer(
  sender: Sender,
  { roomId, clientId, payload }: OperationOf<"send_transfer">,
): Promise<void> {
  const body = contents.transferBody(payload);
  const crypto = await chooseCrypto(sender, roomId, "syncSendTransfer");
  const content = crypto ? await crypto.encryptEvent(body) : contents.plainText(body);
  const eventId = await sender.service.sendEncryptedText(roomId, content, clientId);
  await sender.messages.confirmSent(clientId, eventId);
}

/** The encrypted content that an edit replaces. Undefined if it was not encrypted, or if the server no longer has it. */
async function replacedContent({ service }: Sender, roomId: string, eventId: string) {
  const event = await service.client!.fetchRoomEvent(roomId, eventId).catch((error: unknown) => {
    if (!isRefusal(error)) throw error;
  });
  return event?.content?.msgtype === "m.encrypted" ? event.content : undefined;
}

async function sendEdit(sender: Sender, { roomId, clientId, payload }: OperationOf<"edit_message">): Promise<void> {
  const eventId = await knownEventId(sender, payload.eventId);
  const crypto = await chooseCrypto(sender, roomId, "syncEditMessage");
  const text = escapeTransfer(payload.newContent);
  const encrypted = crypto && (await crypto.encryptEvent(text, await replacedContent(sender, roomId, eventId)));
  const content = contents.editContent(eventId, text, encrypted);
  await sender.service.sendEncryptedText(roomId, content, clientId);
}

/**
 * Deletes a message and its edits, which contain its text too. The edits are deleted last: if the server refuses the deletion,
 * others still see the newest text. Their ids are stored first, since the server may not list them after the deletion.
 */
async function deleteMessage(sender: Sender, { id, roomId, payload }: OperationOf<"delete_message">): Promise<void> {
  const { db, service } = sender;
  const eventId = await knownEventId(sender, payload.eventId);
  const editIds = [...new Set([...(payload.editIds ?? []), ...(await service.fetchEditIds(roomId, eventId))])];
  await db.pendingOps.update(id!, { payload: { ...payload, editIds } });
  await service.redactEvent(roomId, eventId, payload.reason);
  for (const editId of editIds)
    await service.redactEvent(roomId, editId, WITHOUT_TRACE).catch((error: unknown) => {
      if (!isRefusal(error)) throw error; // a refused one is an edit by another user, which is never shown
    });
}

/** Whether the reaction was removed on another device. That is possible if an earlier attempt had reached the server. */
async function isReactionRemoved({ service }: Sender, roomId: string, eventId: string): Promise<boolean> {
  const event = await service.fetchRoomEvent(roomId, eventId);
  if (!event) throw new Error("The server does not return the reaction");
  return !!(event.unsigned as { redacted_because?: object } | undefined)?.redacted_because;
}

async function sendReaction(sender: Sender, op: OperationOf<"send_reaction">): Promise<void> {
  const { eventId, emoji } = op.payload;
  try {
    const reactionId = await sender.service.sendReaction(op.roomId, eventId, emoji, op.clientId);
    if (op.lastAttemptAt && (await isReactionRemoved(sender, op.roomId, reactionId))) await undoReaction(sender, op);
    else await confirmReaction(sender, op, reactionId);
  } catch (error) {
    // the server has the reaction already, and the sync returns its event id
    if (!(error instanceof MatrixError && error.errcode === "M_DUPLICATE_ANNOTATION")) throw error;
  }
}

async function sendFile(
  { db, messages, service }: Sender,
  op: OperationOf<"send_file">,
  message: LocalMessage | undefined,
): Promise<void> {
  if (message?.eventId && message.status === "synced") return;
  const attachment = await db.attachments.get(op.payload.attachmentId);
  const remoteUrl = attachment?.remoteUrl;
  if (!remoteUrl) throw new Error("The file is not uploaded");
  const uploaded = { ...attachment, remoteUrl };
  await confirmFile(messages, op, uploaded, message?.eventId ?? (await sendFileEvent(service, op, uploaded)));
}

function sendFileEvent(
  service: MatrixClientService,
  { roomId, clientId, payload }: OperationOf<"send_file">,
  uploaded: UploadedAttachment,
): Promise<string> {
  const content = contents.fileContent(payload, uploaded, uploaded.remoteUrl, uploaded.encryptionSecrets);
  const sending = service.sendEncryptedText(roomId, content, clientId);
  return withTimeout(sending, FILE_EVENT_TIMEOUT_MS, "Media send event");
}

async function confirmFile(
  messages: MessageRepository,
  { roomId, clientId, payload }: OperationOf<"send_file">,
  { remoteUrl: url, encryptionSecrets: secrets, localBlob, size }: UploadedAttachment,
  eventId: string,
): Promise<void> {
  const message = await messages.getByClientId(clientId);
  const fileInfo = message?.fileInfo ?? { name: payload.fileName, type: payload.mimeType, size, url };
  await messages.confirmMediaSent(clientId, eventId, { ...fileInfo, url, ...(secrets && { secrets }) });
  const category = mediaCategoryOf(message?.type ?? "file", payload.mimeType);
  getMediaCache()
    ?.put(mediaCacheKey({ url, secrets }), localBlob, { roomId, category, fileName: payload.fileName })
    .catch((error) => console.warn("[SyncEngine] sent file not kept in the media cache:", error));
}
