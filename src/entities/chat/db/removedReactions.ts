import type { ChatDatabase } from "./database";
import { operationsOf } from "./pendingOperations";
import type { IncomingReaction } from "./votesAndReactions";

/**
 * Returns the reactions except the own ones that the user removed while they were being sent. The outbox still has to remove
 * those at the server, so this adds their event ids to its operations. Has to be called inside `ChatDatabase.changeMessages`.
 */
export async function skipRemovedReactions(
  db: ChatDatabase,
  roomId: string,
  reactions: readonly IncomingReaction[],
): Promise<IncomingReaction[]> {
  if (!reactions.some(({ isMine }) => isMine)) return [...reactions];
  const removals = await operationsOf(db, roomId, "remove_reaction");
  const removalOf = ({ isMine, targetEventId, emoji, eventId }: IncomingReaction) =>
    removals.find(({ payload }) => {
      // the user may have added the same emoji again on another device
      const isOther = payload.reactionEventId.startsWith("$") && payload.reactionEventId !== eventId;
      return isMine && payload.eventId === targetEventId && payload.emoji === emoji && !isOther;
    });
  for (const reaction of reactions) {
    const removal = removalOf(reaction);
    if (!removal) continue;
    const payload = { ...removal.payload, reactionEventId: reaction.eventId };
    await db.pendingOps.update(removal.id!, { payload });
  }
  return reactions.filter((reaction) => !removalOf(reaction));
}
