/** Adds undecrypted messages to the decryption queue, in the transaction that stores them. */
import type { LocalMessage } from "#entities/chat/types";
import type { ChatDatabase } from "./database";
import type { DecryptionJob } from "./rows";

/** The delays after the first three failures. The first one also precedes the first attempt. */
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
 * Adds a job for each undecrypted message that has none yet, and returns how many were added. Messages whose event id is in
 * `deferred` are only decrypted once their room is shown.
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
