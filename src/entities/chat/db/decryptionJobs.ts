/** The rows of the decryption queue. They are written together with the messages that they stand for. */
import type { LocalMessage } from "#entities/chat/types";
import type { ChatDatabase } from "./database";
import type { DecryptionJob } from "./rows";

/** The delay before the first attempt, and those after the first three failures. */
export const DECRYPT_RETRY_FAST_DELAYS_MS = [2000, 5000, 10_000] as const;

type Undecrypted = Pick<LocalMessage, "eventId" | "roomId" | "encryptedBody">;

function newDecryptionJob(eventId: string, roomId: string, encryptedBody: string): DecryptionJob {
  const createdAt = Date.now();
  const nextAttemptAt = createdAt + DECRYPT_RETRY_FAST_DELAYS_MS[0];
  return { eventId, roomId, encryptedBody, status: "queued", attempts: 0, nextAttemptAt, createdAt };
}

/** Queues those messages that wait for decryption, unless they are queued already. Returns how many were added. */
export async function addDecryptionJobs(db: ChatDatabase, messages: readonly Undecrypted[]): Promise<number> {
  const waiting = messages.filter((message) => message.encryptedBody && message.eventId);
  if (!waiting.length) return 0;
  const jobs = await db.decryptionQueue
    .where("eventId")
    .anyOf(waiting.map(({ eventId }) => eventId!))
    .toArray();
  const queued = new Set(jobs.map(({ eventId }) => eventId));
  const added = waiting
    .filter(({ eventId }) => !queued.has(eventId!))
    .map(({ eventId, roomId, encryptedBody }) => newDecryptionJob(eventId!, roomId, encryptedBody!));
  await db.decryptionQueue.bulkAdd(added);
  return added.length;
}

/** Leaves them alone until their room is tried again. */
export async function sealDecryptionJobs(db: ChatDatabase, messages: readonly { eventId: string }[]): Promise<void> {
  if (!messages.length) return;
  const eventIds = messages.map(({ eventId }) => eventId);
  const keys = await db.decryptionQueue.where("eventId").anyOf(eventIds).primaryKeys();
  await db.decryptionQueue.bulkUpdate(keys.map((key) => ({ key, changes: { status: "sealed" } })));
}
