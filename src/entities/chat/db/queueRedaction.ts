import type { ChatDatabase } from "./database";

/**
 * The reason of a deletion that no line tells of. It takes back the edits of a deleted message, and the second event of one that
 * got out twice: the browser repeats a request by itself when its connection ends, and the server may have forgotten the first.
 */
export const WITHOUT_TRACE = "m.merelin.without_trace";

/** For a message that got out although it was deleted before, or twice. */
export async function queueRedaction(
  db: ChatDatabase,
  roomId: string,
  eventId: string,
  reason?: string,
): Promise<void> {
  await db.pendingOps.add({
    type: "delete_message",
    payload: { eventId, reason },
    roomId,
    status: "pending",
    retries: 0,
    maxRetries: 5,
    createdAt: Date.now(),
    clientId: crypto.randomUUID(),
    nextAttemptAt: 0,
  });
}
