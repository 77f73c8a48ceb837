/** Own messages that were on their way when the page was closed. */
import type { LocalMessage, LocalStatus } from "#entities/chat/types";
import { confirmMessage } from "./confirmSent";
import type { ChatDatabase } from "./database";
import { setFailed, type MessageContext } from "./ownMessages";

const KEYS_AT_ONCE = 100;

/**
 * Settles the messages that wait although the outbox has no operation for them: the page closed between two steps, or an
 * earlier version wrote them separately. Returns how many.
 */
export async function recoverStuckMedia(context: MessageContext, maxAgeMs = 120_000): Promise<number> {
  const { db } = context;
  const waits = ({ status }: LocalMessage) => status === "pending" || status === "syncing";
  const old = await ownOlderThan(context, maxAgeMs, "pending", "syncing");
  if (!old.length) return 0;
  return db.changeMessages(async () => {
    const rows = await db.messages.bulkGet(old.map(({ localId }) => localId!));
    const waiting = rows.filter((row) => row !== undefined).filter(waits); // some may be sent by now
    const clientIds = waiting.map(({ clientId }) => clientId);
    const operations = await db.pendingOps.where("clientId").anyOf(clientIds).toArray();
    const queued = new Set(operations.map(({ clientId }) => clientId));
    const stuck = waiting.filter(({ clientId }) => !queued.has(clientId));
    for (const message of stuck) {
      if (message.eventId) await confirmMessage(context, message, message.eventId, {});
      else await setFailed(db, message);
    }
    return stuck.length;
  });
}

/**
 * Shows the files that wait for sending again: their object URLs ended with the page that made them. Earlier versions also
 * kept those that were sent, even when the message was deleted.
 */
export function renewBlobUrls(db: ChatDatabase): Promise<void> {
  return db.changeMessages(async () => {
    for (const { id, messageLocalId, localBlob } of await db.attachments.toArray()) {
      const status = (await db.messages.get(messageLocalId))?.status;
      const waits = status && !["synced", "delivered", "read"].includes(status);
      if (!waits) await db.attachments.delete(id!);
      const localBlobUrl = waits && localBlob ? URL.createObjectURL(localBlob) : undefined;
      await db.messages.update(messageLocalId, { localBlobUrl });
    }
  });
}

/** Deletes cancelled sends. Returns how many. */
export async function cleanupCancelledUploads(context: MessageContext, maxAgeMs = 300_000): Promise<number> {
  const { db } = context;
  const localIds = (await ownOlderThan(context, maxAgeMs, "cancelled")).map(({ localId }) => localId!);
  if (!localIds.length) return 0;
  await db.changeMessages(async () => {
    await db.messages.bulkDelete(localIds);
    await db.attachments.where("messageLocalId").anyOf(localIds).delete();
  });
  return localIds.length;
}

/** Found room by room through the index, since these are few among many messages, and bit by bit, so that others can write. */
async function ownOlderThan(
  { db, serverNow }: MessageContext,
  ageMs: number,
  ...statuses: LocalStatus[]
): Promise<LocalMessage[]> {
  const roomIds = await db.rooms.toCollection().primaryKeys();
  const keys = roomIds.flatMap((roomId) => statuses.map((status) => [roomId, status]));
  const messages: LocalMessage[] = [];
  while (keys.length) {
    const some = keys.splice(0, KEYS_AT_ONCE);
    messages.push(...(await db.messages.where("[roomId+status]").anyOf(some).toArray()));
  }
  return messages.filter(({ timestamp }) => timestamp < serverNow() - ageMs);
}
