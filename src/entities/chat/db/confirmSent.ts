/** Own messages that the home server has. */
import type { FileInfo, LocalMessage } from "#entities/chat/types";
import type { ChatDatabase } from "./database";
import { isDeletedMessage } from "./displayMessage";
import { refreshLast } from "./lastMessage";
import { CLOCK_TOLERANCE_MS, type MessageContext } from "./ownMessages";
import { queueRedaction, WITHOUT_TRACE } from "./queueRedaction";
import { getByClientId, pendingIn } from "./readMessages";
import { applyServerTimes } from "./serverTimes";

/** The home server has the message as `eventId`. */
export async function confirmSent(context: MessageContext, clientId: string, eventId: string): Promise<void> {
  const { db, serverNow } = context;
  await db.changeMessages(async () => {
    const message = await getByClientId(db, clientId);
    if (message) await confirmMessage(context, message, eventId, { serverTs: message.serverTs ?? serverNow() });
  });
}

/** The same for a message with a file, whose stored bytes are no longer needed here. */
export async function confirmMediaSent(
  context: MessageContext,
  clientId: string,
  eventId: string,
  fileInfo: FileInfo,
  _roomId: string,
): Promise<void> {
  const { db, serverNow } = context;
  await db.changeMessages(async () => {
    const message = await getByClientId(db, clientId);
    if (!message) return;
    const serverTs = message.serverTs ?? serverNow();
    const sent = { serverTs, fileInfo, uploadProgress: undefined, localBlobUrl: undefined };
    await confirmMessage(context, message, eventId, sent);
  });
}

/**
 * Joins an own message with what the server knows of it, inside a transaction. The event may have arrived as a row of its
 * own (without its transaction id): that row goes, and what was done to it since is kept.
 */
export async function confirmMessage(
  { db, serverNow }: MessageContext,
  message: LocalMessage,
  given: string,
  changes: Partial<LocalMessage>,
): Promise<void> {
  const eventId = message.eventId ?? given;
  if (eventId !== given) await queueRedaction(db, message.roomId, given, WITHOUT_TRACE);
  const copies = await db.messages.where("eventId").equals(eventId).toArray();
  const copy = copies.find(({ localId }) => localId !== message.localId);
  if (copy) await db.messages.delete(copy.localId!);
  const confirmed: Partial<LocalMessage> = { ...changes, ...(copy && laterChanges(copy)), eventId, status: "synced" };
  await db.messages.update(message.localId!, confirmed);
  await db.attachments.where("messageLocalId").equals(message.localId!).delete();
  await db.pendingOps
    .where("clientId")
    .equals(message.clientId)
    .filter(({ status }) => status !== "syncing") // that one is being completed by the outbox
    .delete();
  await refreshLast(db, message.localId!, message.clientId);
  // the server has no messages from the future: the device's clock was ahead
  const isAhead = message.timestamp > serverNow() + CLOCK_TOLERANCE_MS;
  const serverTime = copy?.timestamp ?? (isAhead ? serverNow() : undefined);
  if (serverTime) await applyServerTimes(db, new Map([[message.localId!, serverTime]]));
  if (message.eventId) return;
  await renameInQuotes(db, message, eventId);
  if (isDeletedMessage(message)) await queueRedaction(db, message.roomId, eventId);
}

/** Answers that were written before it was sent know it by its client id. They go after it, so they are still waiting. */
async function renameInQuotes(db: ChatDatabase, { roomId, clientId }: LocalMessage, eventId: string): Promise<void> {
  await pendingIn(db, roomId).modify((row) => {
    if (row.replyTo?.id !== clientId) return false;
    row.replyTo = { ...row.replyTo, id: eventId };
  });
}

/** What others, or another device, did to the server's copy of an own message. */
function laterChanges(copy: LocalMessage): Partial<LocalMessage> {
  const { reactions, pollInfo, softDeleted, deleted, deletedAt, edited, content, lastEditTs, version } = copy;
  return {
    ...(reactions && { reactions }),
    ...(pollInfo && { pollInfo }),
    ...(isDeletedMessage(copy) && { softDeleted, deleted, deletedAt }),
    ...(edited && { edited, content, lastEditTs, version }),
  };
}
