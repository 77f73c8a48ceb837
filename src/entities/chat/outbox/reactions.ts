/** Own reactions are shown at once, and removed again if the home server refuses them. */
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
 * Adds the reaction, or removes it if the user has added it before. A user has one reaction per message: a new one replaces it.
 * An operation that is still waiting is deleted instead of being reversed by another one.
 */
export async function toggleReaction(outbox: OutboxData, id: string, emoji: string): Promise<void> {
  const { db, messages } = outbox;
  await db.changeMessages(async () => {
    const message = await messages.getById(id);
    if (!message?.eventId || !isEmoji(emoji)) return;
    const own = Object.entries(message.reactions ?? {}).filter(([, { users }]) => users.includes(db.address));
    for (const [current, { myEventId }] of own) await remove(outbox, message, current, myEventId);
    if (!own.some(([current]) => current === emoji)) await add(outbox, message, emoji);
  });
}

async function add(outbox: OutboxData, message: LocalMessage, emoji: string): Promise<void> {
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

async function remove(outbox: OutboxData, message: LocalMessage, emoji: string, reactionEventId = ""): Promise<void> {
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

/** `reactionEventId` is the client id of the operation until the server has the reaction. */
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

/** The server has the reaction as the event `reactionEventId`. If the user has removed it meanwhile, the removal needs the id. */
export async function confirmReaction(
  outbox: OutboxData,
  op: OperationOf<"send_reaction">,
  reactionEventId: string,
): Promise<void> {
  const { db, queue } = outbox;
  await db.changeMessages(async () => {
    // another device may remove it before the sync has returned it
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
