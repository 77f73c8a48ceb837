/** What goes when messages go: their decryption, their sending, their texts elsewhere. */
import { Dexie } from "dexie";
import type { LocalMessage } from "#entities/chat/types";
import type { ChatDatabase } from "./database";
import { operationsIn } from "./pendingOperations";
import { forgetTargets } from "./reactionTargets";

const CHUNK = 500;

/** Ends the work that waits for these messages. Inside a transaction over the messages. */
export async function dropWorkFor(db: ChatDatabase, messages: readonly LocalMessage[]): Promise<void> {
  await forgetTargets(db, messages);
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
      await dropWorkFor(db, messages);
      return messages.length;
    });
    deleted += count;
    if (count < CHUNK) break;
  }
  await db.earlyChanges.where("roomId").equals(roomId).delete(); // edits among them, with their words
  if (deleted) db.onForgotten?.(roomId);
  return deleted;
}
