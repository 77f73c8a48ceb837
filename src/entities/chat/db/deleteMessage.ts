/** Deletes messages and reactions for redactions. */
import type { LocalMessage } from "#entities/chat/types";
import type { ChatDatabase } from "./database";
import { localMessageTimelineId } from "./displayMessage";
import type { EventContext } from "./eventContext";
import { refreshLast } from "./lastMessage";
import { removeReaction } from "./writeReactions";

/** `id` is an event id, or the client id of an unsent message. For `mayBeRestored` see `softDelete`. */
export async function deleteMessage(
  context: EventContext,
  roomId: string,
  id: string,
  mayBeRestored = false,
): Promise<void> {
  const { db, messages, rooms } = context;
  await db.changeMessages(async () => {
    const stored = await messages.getById(id);
    if (stored && stored.roomId !== roomId) return;
    const message = await messages.softDelete(id, mayBeRestored);
    if (!message && (await removeReaction(context, roomId, id))) return;
    await messages.markReplyDeleted(id, roomId);
    const room = await rooms.getRoom(roomId);
    if (!message || room?.lastMessageEventId !== localMessageTimelineId(message)) return;
    if (message.eventId) return refreshLast(db, message.localId!);
    // an unsent message disappears without "message deleted"
    const last = await messages.getLastNonDeleted(roomId, room.clearedAtTs);
    if (last) await rooms.updateLastMessage(last, true);
    else await rooms.clearLastMessage(roomId);
  });
}

/** Deletes a message so that nothing of it is shown. */
export async function deleteWithoutTrace(
  context: EventContext,
  roomId: string,
  eventId: string,
  senderId: string,
): Promise<void> {
  const { db, messages, rooms } = context;
  await db.changeMessages(async () => {
    const message = await messages.getByEventId(eventId);
    if (message?.roomId !== roomId || message.senderId !== senderId) return;
    await messages.softDelete(eventId); // deletes its pending work too
    // The row of a transfer is kept, hidden from the timeline, so that no other message can show the same coins. A copy that
    // was sent twice need not be kept.
    if (message.transferInfo && !(await hasCopy(db, message)))
      await db.messages.update(message.localId!, { eventId: null });
    else await db.messages.delete(message.localId!);
    const [last] = await messages.getMessages(roomId, 1);
    if (last) await rooms.updateLastMessage(last, true);
  });
}

/** Whether another message shows the same transfer with the same text. */
async function hasCopy(db: ChatDatabase, { localId, transferInfo, content }: LocalMessage): Promise<boolean> {
  const rows = await db.messages.where("transferInfo.txId").equals(transferInfo!.txId).toArray();
  return rows.some((row) => row.localId !== localId && row.content === content);
}
