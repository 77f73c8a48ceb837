/** Cleans up after own messages that were being sent when the page was closed. */
import type { LocalMessage, LocalStatus } from "#entities/chat/types";
import { confirmMessage } from "./confirmSent";
import type { ChatDatabase } from "./database";
import { setFailed, type MessageContext } from "./ownMessages";

/** Rooms are searched in batches, so that other code can write in between. */
const BATCH_SIZE = 100;

/**
 * Marks pending messages without an outbox operation as sent or failed. The page was closed between two steps, or an earlier
 * version stored both separately. Returns how many.
 */
export async function recoverStuckMedia(context: MessageContext, maxAgeMs = 120_000): Promise<number> {
  const { db } = context;
  const isPending = ({ status }: LocalMessage) => status === "pending" || status === "syncing";
  const old = await findOwnOlderThan(context, maxAgeMs, "pending", "syncing");
  if (!old.length) return 0;
  return db.changeMessages(async () => {
    const rows = await db.messages.bulkGet(old.map(({ localId }) => localId!));
    const pending = rows.filter((row) => row !== undefined).filter(isPending); // some may have been sent meanwhile
    const clientIds = pending.map(({ clientId }) => clientId);
    const operations = await db.pendingOps.where("clientId").anyOf(clientIds).toArray();
    const queued = new Set(operations.map(({ clientId }) => clientId));
    const stuck = pending.filter(({ clientId }) => !queued.has(clientId));
    for (const message of stuck) {
      if (message.eventId) await confirmMessage(context, message, message.eventId, {});
      else await setFailed(db, message);
    }
    return stuck.length;
  });
}

/**
 * Creates new object URLs for files that are not sent yet, since such URLs are only valid in the page that created them.
 * Deletes the stored files of sent messages, which earlier versions kept.
 */
export function renewBlobUrls(db: ChatDatabase): Promise<void> {
  return db.changeMessages(async () => {
    for (const { id, messageLocalId, localBlob } of await db.attachments.toArray()) {
      const status = (await db.messages.get(messageLocalId))?.status;
      const isUnsent = status && !["synced", "delivered", "read"].includes(status);
      if (!isUnsent) await db.attachments.delete(id!);
      const localBlobUrl = isUnsent && localBlob ? URL.createObjectURL(localBlob) : undefined;
      await db.messages.update(messageLocalId, { localBlobUrl });
    }
  });
}

/** Deletes cancelled sends. Returns how many. */
export async function cleanupCancelledUploads(context: MessageContext, maxAgeMs = 300_000): Promise<number> {
  const { db } = context;
  const localIds = (await findOwnOlderThan(context, maxAgeMs, "cancelled")).map(({ localId }) => localId!);
  if (!localIds.length) return 0;
  await db.changeMessages(async () => {
    await db.messages.bulkDelete(localIds);
    await db.attachments.where("messageLocalId").anyOf(localIds).delete();
  });
  return localIds.length;
}

/** Searches by room and status: there is an index for both, and few of many messages match. */
async function findOwnOlderThan(
  { db, serverNow }: MessageContext,
  ageMs: number,
  ...statuses: LocalStatus[]
): Promise<LocalMessage[]> {
  const roomIds = await db.rooms.toCollection().primaryKeys();
  const keys = roomIds.flatMap((roomId) => statuses.map((status) => [roomId, status]));
  const messages: LocalMessage[] = [];
  while (keys.length) {
    const batch = keys.splice(0, BATCH_SIZE);
    messages.push(...(await db.messages.where("[roomId+status]").anyOf(batch).toArray()));
  }
  return messages.filter(({ timestamp }) => timestamp < serverNow() - ageMs);
}
