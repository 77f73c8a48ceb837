import type { ChatDatabase } from "./database";

/**
 * The reason of deletions that leave no "message deleted" in the chat. Used for the edits of a deleted message, and for the
 * copy of a message that was sent twice: browsers repeat a request by themselves when the connection ends.
 */
export const WITHOUT_TRACE = "m.merelin.without_trace";

/** For messages that were sent twice, or although the user had deleted them. */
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
