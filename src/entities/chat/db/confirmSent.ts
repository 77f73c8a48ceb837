/** Links own messages to their events once the home server has accepted them. */
import type { FileInfo, LocalMessage } from "#entities/chat/types";
import type { ChatDatabase } from "./database";
import { isDeletedMessage } from "./displayMessage";
import { refreshLast } from "./lastMessage";
import type { MessageContext } from "./ownMessages";
import { queueRedaction, WITHOUT_TRACE } from "./queueRedaction";
import { getByClientId, pendingIn } from "./readMessages";
import { applyServerTimes, CLOCK_TOLERANCE_MS } from "./serverTimes";

/** The home server has accepted the message as the event `eventId`. */
export async function confirmSent(context: MessageContext, clientId: string, eventId: string): Promise<void> {
  const { db, serverNow } = context;
  await db.changeMessages(async () => {
    const message = await getByClientId(db, clientId);
    if (message) await confirmMessage(context, message, eventId, { serverTs: message.serverTs ?? serverNow() });
  });
}

/** The home server has accepted a message with a file. */
export async function confirmMediaSent(
  context: MessageContext,
  clientId: string,
  eventId: string,
  fileInfo: FileInfo,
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
 * Gives an own message its event id, inside a transaction. The event may have been stored as a separate message, when the
 * sync returned it without its transaction id. That copy is deleted, and its reactions and edits are taken over.
 */
export async function confirmMessage(
  { db, serverNow }: MessageContext,
  message: LocalMessage,
  confirmedId: string,
  changes: Partial<LocalMessage>,
): Promise<void> {
  const eventId = message.eventId ?? confirmedId;
  if (eventId !== confirmedId) await queueRedaction(db, message.roomId, confirmedId, WITHOUT_TRACE); // it was sent twice
  const copy = await deleteCopy(db, message, eventId);
  const confirmed: Partial<LocalMessage> = { ...changes, ...(copy && laterChanges(copy)), eventId, status: "synced" };
  await db.messages.update(message.localId!, confirmed);
  await deleteUnsentData(db, message);
  await refreshLast(db, message.localId!, message.clientId);
  // Without a copy, the server's time is known once the sync returns the event. Until then, the message keeps the time of
  // this device, unless that is in the future: all new messages would be sorted before it.
  const isAhead = message.timestamp > serverNow() + CLOCK_TOLERANCE_MS;
  const serverTime = copy?.timestamp ?? (isAhead ? serverNow() : undefined);
  if (serverTime) await applyServerTimes(db, new Map([[message.localId!, serverTime]]));
  if (message.eventId) return;
  await updateQuotedId(db, message, eventId);
  if (isDeletedMessage(message)) await queueRedaction(db, message.roomId, eventId);
}

/** Deletes the message that was stored separately for the same event, and returns it. */
async function deleteCopy(
  db: ChatDatabase,
  { localId }: LocalMessage,
  eventId: string,
): Promise<LocalMessage | undefined> {
  const rows = await db.messages.where("eventId").equals(eventId).toArray();
  const copy = rows.find((row) => row.localId !== localId);
  if (copy) await db.messages.delete(copy.localId!);
  return copy;
}

/** Deletes the message's stored file and its operations in the outbox, which deletes the one in progress itself. */
async function deleteUnsentData(db: ChatDatabase, { localId, clientId }: LocalMessage): Promise<void> {
  await db.attachments.where("messageLocalId").equals(localId!).delete();
  await db.pendingOps
    .where("clientId")
    .equals(clientId)
    .filter(({ status }) => status !== "syncing")
    .delete();
}

/** Replies written before the message was sent quote its client id. They are sent after it, so they are still pending. */
async function updateQuotedId(db: ChatDatabase, { roomId, clientId }: LocalMessage, eventId: string): Promise<void> {
  await pendingIn(db, roomId).modify((row) => {
    if (row.replyTo?.id !== clientId) return false;
    row.replyTo = { ...row.replyTo, id: eventId };
  });
}

/** Changes that arrived for the separately stored copy of an own message. */
function laterChanges(copy: LocalMessage): Partial<LocalMessage> {
  const { reactions, pollInfo, softDeleted, deleted, deletedAt, edited, content, lastEditTs, version } = copy;
  return {
    ...(reactions && { reactions }),
    ...(pollInfo && { pollInfo }),
    ...(isDeletedMessage(copy) && { softDeleted, deleted, deletedAt }),
    ...(edited && { edited, content, lastEditTs, version }),
  };
}
