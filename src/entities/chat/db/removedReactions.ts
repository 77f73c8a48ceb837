import type { ChatDatabase } from "./database";
import { operationsOf } from "./pendingOperations";
import type { IncomingReaction } from "./votesAndReactions";

/**
 * Leaves out own reactions that the user took back while they were on their way: the outbox is about to tell the server, and
 * learns here which event it is. Inside a transaction over the messages.
 */
export async function withoutRemovedReactions(
  db: ChatDatabase,
  roomId: string,
  reactions: readonly IncomingReaction[],
): Promise<IncomingReaction[]> {
  if (!reactions.some(({ isMine }) => isMine)) return [...reactions];
  const removals = await operationsOf(db, roomId, "remove_reaction");
  const removalOf = ({ isMine, targetEventId, emoji }: IncomingReaction) =>
    removals.find(({ payload }) => isMine && payload.eventId === targetEventId && payload.emoji === emoji);
  for (const reaction of reactions) {
    const removal = removalOf(reaction);
    if (!removal) continue;
    const payload = { ...removal.payload, reactionEventId: reaction.eventId };
    await db.pendingOps.update(removal.id!, { payload });
  }
  return reactions.filter((reaction) => !removalOf(reaction));
}
