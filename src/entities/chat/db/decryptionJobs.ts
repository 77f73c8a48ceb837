/** Adds undecrypted messages to the decryption queue, in the transaction that stores them. */
import type { LocalMessage } from "#entities/chat/types";
import type { ChatDatabase } from "./database";
import type { DecryptionJob } from "./rows";

/** The delay before the first attempt, and those after the first three failures. */
export const DECRYPT_RETRY_FAST_DELAYS_MS = [2000, 5000, 10_000] as const;

type Undecrypted = Pick<LocalMessage, "eventId" | "roomId" | "encryptedBody">;

function newDecryptionJob({ eventId, roomId, encryptedBody }: Undecrypted, isDeferred = false): DecryptionJob {
  const createdAt = Date.now();
  return {
    eventId: eventId!,
    roomId,
    encryptedBody: encryptedBody!,
    status: isDeferred ? "sealed" : "queued",
    attempts: 0,
    nextAttemptAt: createdAt + DECRYPT_RETRY_FAST_DELAYS_MS[0],
    createdAt,
  };
}

/**
 * Queues the undecrypted ones of these messages that are not queued yet. Those with their event id in `deferred` are only
 * decrypted once their room is shown. Returns how many were added.
 */
export async function addDecryptionJobs(
  db: ChatDatabase,
  messages: readonly Undecrypted[],
  deferred?: ReadonlySet<string>,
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
    .map((message) => newDecryptionJob(message, deferred?.has(message.eventId!)));
  await db.decryptionQueue.bulkAdd(added);
  return added.length;
}
