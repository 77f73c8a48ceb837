/** The rows of the decryption queue. They are written together with the messages that they stand for. */
import type { LocalMessage } from "#entities/chat/types";
import type { ChatDatabase } from "./database";
import type { DecryptionJob } from "./rows";

/** The delay before the first attempt, and those after the first three failures. */
export const DECRYPT_RETRY_FAST_DELAYS_MS = [2000, 5000, 10_000] as const;

type Undecrypted = Pick<LocalMessage, "eventId" | "roomId" | "encryptedBody">;

function newDecryptionJob(
  { eventId, roomId, encryptedBody }: Undecrypted,
  isDecryptionDeferred = false,
): DecryptionJob {
  const createdAt = Date.now();
  return {
    eventId: eventId!,
    roomId,
    encryptedBody: encryptedBody!,
    status: isDecryptionDeferred ? "sealed" : "queued",
    attempts: 0,
    nextAttemptAt: createdAt + DECRYPT_RETRY_FAST_DELAYS_MS[0],
    createdAt,
  };
}

/**
 * Queues those messages that wait for decryption, unless they are queued already; the `sealed` ones are left alone until their
 * room is tried again. Returns how many were added.
 */
export async function addDecryptionJobs(
  db: ChatDatabase,
  messages: readonly Undecrypted[],
  sealed?: ReadonlySet<string>,
): Promise<number> {
  const waiting = messages.filter((message) => message.encryptedBody && message.eventId);
  if (!waiting.length) return 0;
  const jobs = await db.decryptionQueue
    .where("eventId")
    .anyOf(waiting.map(({ eventId }) => eventId!))
    .toArray();
  const queued = new Set(jobs.map(({ eventId }) => eventId));
  const added = waiting
    .filter(({ eventId }) => !queued.has(eventId!))
    .map((message) => newDecryptionJob(message, sealed?.has(message.eventId!)));
  await db.decryptionQueue.bulkAdd(added);
  return added.length;
}
