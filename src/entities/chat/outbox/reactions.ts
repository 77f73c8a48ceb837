/** Own reactions: shown at once, and undone when the home server refuses them. */
import {
  addReaction,
  isEmoji,
  lastReactionOf,
  storeReactionTargets,
  removeReactionOf,
  type OperationOf,
} from "#entities/chat/db/index";
import type { LocalMessage } from "#entities/chat/types";
import type { OutboxData } from "./operationQueue";

/**
 * Gives the reaction, or takes it back when it is there. Each person has one for a message: another one replaces it. What
 * still waits to be sent is dropped rather than sent and taken back.
 */
export async function toggleReaction(outbox: OutboxData, id: string, emoji: string): Promise<void> {
  const { db, messages } = outbox;
  await db.changeMessages(async () => {
    const message = await messages.getById(id);
    if (!message?.eventId || !isEmoji(emoji)) return;
    const own = Object.entries(message.reactions ?? {}).filter(([, { users }]) => users.includes(db.address));
    for (const [given, { myEventId }] of own) await takeBack(outbox, message, given, myEventId);
    if (!own.some(([given]) => given === emoji)) await give(outbox, message, emoji);
  });
}

async function give(outbox: OutboxData, message: LocalMessage, emoji: string): Promise<void> {
  const { roomId, eventId } = message;
  const removals = await outbox.queue.waiting(roomId, "remove_reaction");
  const removal = removals.find(({ payload }) => payload.eventId === eventId && payload.emoji === emoji);
  if (removal) {
    await outbox.db.pendingOps.delete(removal.id!);
    return show(outbox, message, emoji, removal.payload.reactionEventId);
  }
  const clientId = crypto.randomUUID();
  await outbox.queue.add(roomId, { type: "send_reaction", payload: { eventId: eventId!, emoji } }, clientId);
  await show(outbox, message, emoji, clientId);
}

async function takeBack(outbox: OutboxData, message: LocalMessage, emoji: string, reactionEventId = ""): Promise<void> {
  const { roomId, eventId } = message;
  await hide(outbox, message, emoji);
  const waiting = await outbox.queue.waiting(roomId, "send_reaction");
  const unsent = waiting.find(({ clientId }) => clientId === reactionEventId);
  if (unsent) return outbox.db.pendingOps.delete(unsent.id!);
  await outbox.queue.add(roomId, {
    type: "remove_reaction",
    payload: { reactionEventId, eventId: eventId!, emoji },
  });
}

/** `reactionEventId`: until the server has the reaction, the client id of what sends it. */
async function show(
  { db, messages, rooms }: OutboxData,
  { roomId, eventId }: LocalMessage,
  emoji: string,
  reactionEventId: string,
): Promise<void> {
  const by = { emoji, senderAddress: db.address };
  const reaction = { ...by, eventId: reactionEventId, targetEventId: eventId!, isMine: true };
  await messages.changeReactions(eventId!, (reactions) => addReaction(reactions, reaction));
  await rooms.updateLastMessageReaction(roomId, eventId!, { ...by, timestamp: Date.now() });
}

async function hide(
  { db, messages, rooms }: OutboxData,
  { roomId, eventId }: LocalMessage,
  emoji: string,
): Promise<void> {
  await messages.changeReactions(eventId!, (reactions) => removeReactionOf(reactions, emoji, db.address, true));
  const message = await messages.getByEventId(eventId!);
  await rooms.updateLastMessageReaction(roomId, eventId!, message ? lastReactionOf(message) : null);
}

/** The server has it as `reactionEventId`. When the user took it back meanwhile, the removal has to know. */
export async function confirmReaction(
  outbox: OutboxData,
  op: OperationOf<"send_reaction">,
  reactionEventId: string,
): Promise<void> {
  const { db, queue } = outbox;
  await db.changeMessages(async () => {
    // another device may take it back before the sync tells of it
    await storeReactionTargets(db, [{ eventId: reactionEventId, targetEventId: op.payload.eventId }]);
    const message = await messageShowing(outbox, op);
    if (message) return show(outbox, message, op.payload.emoji, reactionEventId);
    for (const { id, payload } of await queue.waiting(op.roomId, "remove_reaction")) {
      if (payload.reactionEventId !== op.clientId) continue;
      await db.pendingOps.update(id!, { payload: { ...payload, reactionEventId } });
    }
  });
}

export async function undoReaction(outbox: OutboxData, op: OperationOf<"send_reaction">): Promise<void> {
  await outbox.db.changeMessages(async () => {
    const message = await messageShowing(outbox, op);
    if (message) await hide(outbox, message, op.payload.emoji);
  });
}

async function messageShowing(outbox: OutboxData, { clientId, payload }: OperationOf<"send_reaction">) {
  const message = await outbox.messages.getByEventId(payload.eventId);
  return message?.reactions?.[payload.emoji]?.myEventId === clientId ? message : undefined;
}

export async function undoReactionRemoval(
  outbox: OutboxData,
  { payload }: OperationOf<"remove_reaction">,
): Promise<void> {
  await outbox.db.changeMessages(async () => {
    const message = await outbox.messages.getByEventId(payload.eventId);
    if (message) await show(outbox, message, payload.emoji, payload.reactionEventId);
  });
}
