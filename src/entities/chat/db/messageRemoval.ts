/** What goes when messages go: their decryption, their sending, their texts elsewhere. */
import { Dexie } from "dexie";
import type { LocalMessage } from "#entities/chat/types";
import type { ChatDatabase } from "./database";
import { operationsIn } from "./pendingOperations";
import { deleteReactionTargets } from "./reactionTargets";
import { getById, hasAny } from "./readMessages";

const CHUNK = 500;

const NOTHING_SAID = {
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

/** Ends the work that waits for these messages. Inside a transaction over the messages. */
export async function deletePendingWork(db: ChatDatabase, messages: readonly LocalMessage[]): Promise<void> {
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
      // then nothing is left that the user could be asked about
      if (
        !(await operationsIn(db, roomId)
          .filter(({ status }) => status !== "failed")
          .count())
      )
        await db.rooms.update(roomId, { newReaders: undefined });
    }
    await db.attachments
      .where("messageLocalId")
      .anyOf(unsent.map(({ localId }) => localId!))
      .delete();
  }
}

/**
 * Marks a message deleted, named by event id or, before the server has it, by client id; that one is not sent any more.
 * What it said goes too, unless it `mayComeBack`, since the server may refuse. Only the coins that it told of stay noted:
 * they can't be shown again. Returns its row as it was.
 */
export async function softDelete(db: ChatDatabase, id: string, mayComeBack = false): Promise<LocalMessage | undefined> {
  return db.changeMessages(async () => {
    const message = await getById(db, id);
    if (!message) return undefined;
    const transferInfo = message.transferInfo && { ...message.transferInfo, message: undefined };
    const emptied = mayComeBack ? {} : { deleted: true, ...NOTHING_SAID, transferInfo };
    await db.messages.update(message.localId!, { softDeleted: true, deletedAt: Date.now(), ...emptied });
    await deletePendingWork(db, [message]);
    if (message.eventId) Dexie.ignoreTransaction(() => db.onMessagesDeleted?.(message.roomId, message));
    return message;
  });
}

/** Deletes a room's messages up to a time, in portions that keep the page responsive. Returns how many. */
export async function deleteMessagesOf(db: ChatDatabase, roomId: string, upTo?: number): Promise<number> {
  let deleted = 0;
  for (;;) {
    const count = await db.changeMessages(async () => {
      const messages = await db.messages
        .where("[roomId+timestamp]")
        .between([roomId, Dexie.minKey], [roomId, upTo ?? Dexie.maxKey], true, true)
        .limit(CHUNK)
        .toArray();
      await db.messages.bulkDelete(messages.map(({ localId }) => localId!));
      await deletePendingWork(db, messages);
      return messages.length;
    });
    deleted += count;
    if (count < CHUNK) break;
  }
  await db.earlyChanges.where("roomId").equals(roomId).delete(); // edits among them, with their words
  if (deleted) db.onMessagesDeleted?.(roomId);
  return deleted;
}

/** Deletes the room's messages up to and including a time. Returns how many. */
export async function purgeBeforeTimestamp(db: ChatDatabase, roomId: string, ts: number): Promise<number> {
  return deleteMessagesOf(db, roomId, ts);
}

/** Goes on with what the page was closed over: a long history takes a while. Returns how many messages. */
export async function purgeCleared(db: ChatDatabase): Promise<number> {
  let purged = 0;
  for (const { id, clearedAtTs } of await db.rooms.toArray())
    if (clearedAtTs && (await hasAny(db, id, { upTo: clearedAtTs })))
      purged += await purgeBeforeTimestamp(db, id, clearedAtTs);
  return purged;
}
