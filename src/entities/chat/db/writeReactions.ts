/** Stores and removes reactions of messages. */
import type { LocalMessage } from "#entities/chat/types";
import type { EventContext } from "./eventContext";
import { lastReactionOf } from "./lastMessage";
import { newReactionsAmong, storeReactionTargets, targetOf } from "./reactionTargets";
import { skipRemovedReactions } from "./removedReactions";
import { addReaction, isEmoji, removeReactionEvent, type IncomingReaction } from "./votesAndReactions";

export async function addReactions(context: EventContext, reactions: readonly IncomingReaction[]): Promise<void> {
  const { db, messages, pending, redacted } = context;
  const byTarget = new Map<string, IncomingReaction[]>();
  for (const reaction of reactions) {
    if (!isEmoji(reaction.emoji) || redacted.get(reaction.eventId)) continue;
    byTarget.set(reaction.targetEventId, [...(byTarget.get(reaction.targetEventId) ?? []), reaction]);
  }
  if (!byTarget.size) return;
  await db.changeMessages(async () => {
    const unstored = await newReactionsAmong(db, reactions);
    for (const message of await messages.getOfAnyRoom([...byTarget.keys()])) {
      const isInRoom = ({ roomId }: IncomingReaction) => !roomId || roomId === message.roomId;
      const received = (byTarget.get(message.eventId!) ?? []).filter((one) => isInRoom(one) && unstored.has(one));
      await addToMessage(context, message, received);
      byTarget.delete(message.eventId!);
    }
    // the messages of the remaining reactions are not stored yet
    for (const [eventId, early] of byTarget) {
      const changes = early.map((reaction) => ({ reaction }));
      await pending.add(early[0].roomId ?? "", eventId, changes);
    }
  });
}

async function addToMessage(
  { db, messages, rooms }: EventContext,
  message: LocalMessage,
  received: readonly IncomingReaction[],
): Promise<void> {
  const added = await skipRemovedReactions(db, message.roomId, received);
  if (!added.length) return;
  await messages.updateReactions(message.eventId!, added.reduce(addReaction, message.reactions ?? {}));
  await storeReactionTargets(db, added);
  const newest = added.findLast(({ emoji, eventId }) => !message.reactions?.[emoji]?.eventIds?.[eventId]);
  if (!newest) return; // all were known
  const { emoji, senderAddress } = newest;
  const last = { emoji, senderAddress, timestamp: Date.now() };
  await rooms.updateLastMessageReaction(message.roomId, message.eventId!, last);
}

/** Resolves to false if the deleted event was no reaction. */
export async function removeReaction(context: EventContext, roomId: string, eventId: string): Promise<boolean> {
  const { db, messages, rooms, pending } = context;
  await pending.dropReaction(roomId, eventId);
  const targetId = await targetOf(db, roomId, eventId);
  const message = targetId ? await messages.getByEventId(targetId) : undefined;
  const remaining = message?.roomId === roomId && removeReactionEvent(message.reactions, eventId);
  if (!remaining) return false;
  await messages.updateReactions(message.eventId!, remaining);
  const last = lastReactionOf({ ...message, reactions: remaining });
  await rooms.updateLastMessageReaction(roomId, message.eventId!, last);
  return true;
}
