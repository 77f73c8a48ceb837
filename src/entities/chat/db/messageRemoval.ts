/** Deletes messages, with the pending work that belongs to them. */
import { Dexie } from "dexie";
import type { LocalMessage } from "#entities/chat/types";
import type { ChatDatabase } from "./database";
import { operationsIn } from "./pendingOperations";
import { deleteReactionTargets } from "./reactionTargets";
import { getById, hasAny } from "./readMessages";

const BATCH_SIZE = 500;

/** Overwrites the content of a deleted message. */
const NO_CONTENT = {
  content: "",
  encryptedBody: undefined,
  localBlobUrl: undefined,
  replyTo: undefined,
  forwardedFrom: undefined,
  fileInfo: undefined,
  linkPreview: undefined,
  pollInfo: undefined,
  callLinkInfo: undefined,
  reactions: undefined,
} satisfies Partial<LocalMessage>;

/** Has to be called inside `ChatDatabase.changeMessages`. */
async function deletePendingWork(db: ChatDatabase, messages: readonly LocalMessage[]): Promise<void> {
  await deleteReactionTargets(db, messages);
  const undecrypted = messages.flatMap(({ eventId, encryptedBody }) => (eventId && encryptedBody ? eventId : []));
  const unsent = messages.filter(({ eventId }) => !eventId);
  if (undecrypted.length) await db.decryptionQueue.where("eventId").anyOf(undecrypted).delete();
  if (unsent.length) {
    const clientIds = unsent.map(({ clientId }) => clientId);
    await db.pendingOps.where("clientId").anyOf(clientIds).delete();
    for (const roomId of new Set(unsent.map((message) => message.roomId))) {
      await operationsIn(db, roomId)
        .filter(({ type, payload }) => type === "edit_message" && clientIds.includes(payload.eventId))
        .delete();
      const waiting = operationsIn(db, roomId).filter(({ status }) => status !== "failed");
      // nothing is left to send, so the user need not be asked about new recipients
      if (!(await waiting.count())) await db.rooms.update(roomId, { newReaders: undefined });
    }
    await db.attachments
      .where("messageLocalId")
      .anyOf(unsent.map(({ localId }) => localId!))
      .delete();
  }
}

/**
 * Marks a message as deleted, and cancels its sending. `id` is the event id, or the client id of an unsent message. The content
 * is deleted too, unless it `mayBeRestored` because the server can still refuse. The transaction of a transfer is kept: no
 * other message may show the same coins. Returns the message as it was before.
 */
export async function softDelete(
  db: ChatDatabase,
  id: string,
  mayBeRestored = false,
): Promise<LocalMessage | undefined> {
  return db.changeMessages(async () => {
    const message = await getById(db, id);
    if (!message) return undefined;
    const transferInfo = message.transferInfo && { ...message.transferInfo, message: undefined };
    const content = mayBeRestored ? {} : { deleted: true, ...NO_CONTENT, transferInfo };
    await db.messages.update(message.localId!, { softDeleted: true, deletedAt: Date.now(), ...content });
    await deletePendingWork(db, [message]);
    if (message.eventId) Dexie.ignoreTransaction(() => db.onMessagesDeleted?.(message.roomId, message));
    return message;
  });
}

/** Deletes a room's messages up to a time, in batches that keep the page responsive. Returns how many. */
export async function deleteMessagesOf(db: ChatDatabase, roomId: string, upTo?: number): Promise<number> {
  let deleted = 0;
  for (;;) {
    const count = await db.changeMessages(async () => {
      const messages = await db.messages
        .where("[roomId+timestamp]")
        .between([roomId, Dexie.minKey], [roomId, upTo ?? Dexie.maxKey], true, true)
        .limit(BATCH_SIZE)
        .toArray();
      await db.messages.bulkDelete(messages.map(({ localId }) => localId!));
      await deletePendingWork(db, messages);
      return messages.length;
    });
    deleted += count;
    if (count < BATCH_SIZE) break;
  }
  await db.earlyChanges.where("roomId").equals(roomId).delete(); // they include the texts of edits
  if (deleted) db.onMessagesDeleted?.(roomId);
  return deleted;
}

/** Deletes the room's messages up to and including a time. Returns how many. */
export async function purgeBeforeTimestamp(db: ChatDatabase, roomId: string, ts: number): Promise<number> {
  return deleteMessagesOf(db, roomId, ts);
}

/** Completes clearings that were interrupted when the page was closed. Returns the number of messages deleted. */
export async function purgeCleared(db: ChatDatabase): Promise<number> {
  let purged = 0;
  for (const { id, clearedAtTs } of await db.rooms.toArray())
    if (clearedAtTs && (await hasAny(db, id, { upTo: clearedAtTs })))
      purged += await purgeBeforeTimestamp(db, id, clearedAtTs);
  return purged;
}
