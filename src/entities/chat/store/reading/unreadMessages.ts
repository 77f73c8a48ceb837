/** Which messages the user has not read yet, by what is stored here. */
import { isDeletedMessage } from "#entities/chat/db/index";
import type { LocalMessage } from "#entities/chat/types";
import { clearedAtOf } from "../conversation/clearedHistory";
import { wholeAround } from "../conversation/findHoles";
import { changeRoom } from "../rooms/roomIndex";
import type { ChatState } from "../state";

/** A message in the open conversation is mostly read before this is over. */
const READING_MS = 500;
/** Who has written so many messages since has read those before. */
const LOOKED_THROUGH = 100;

export interface FirstUnread {
  id: string;
  /** Up to this time everything is read. */
  readUntil: number;
  count: number;
}

const readUntilOf = async (state: ChatState, roomId: string): Promise<number> =>
  (await state.chatDbKitRef.value?.rooms.getRoom(roomId))?.lastReadInboundTs ?? 0;

const countAfter = async (state: ChatState, roomId: string, time: number): Promise<number> =>
  (await state.chatDbKitRef.value?.messages.countInboundAfter(
    roomId,
    time,
    state.accountAddress.value,
    clearedAtOf(state, roomId),
  )) ?? 0;

/** Notes up to when everything is read, and what is left. In one step: reading and new messages often meet. */
export async function recountUnread(state: ChatState, roomId: string, readUntil = 0): Promise<void> {
  const kit = state.chatDbKitRef.value;
  const unreadCount = await kit?.db.changeMessages(async () => {
    await kit.rooms.markAsRead(roomId, readUntil);
    const since = await readUntilOf(state, roomId);
    if (!since) return undefined; // never read in
    const unread = await countAfter(state, roomId, since);
    await kit.rooms.setUnreadCount(roomId, unread);
    return unread;
  });
  if (unreadCount !== undefined) changeRoom(state, roomId, { unreadCount });
}

/** Something has come that the server does not count for us: into the conversation on screen, or into a muted one. */
export function countSoon(state: ChatState, roomId: string): void {
  state.timers.start(`unread in ${roomId}`, READING_MS, async () => {
    await state.chatDbKitRef.value?.eventWriter.flushWriteBuffer();
    await recountUnread(state, roomId);
  });
}

/** Nothing for a room where everything is read, that was never read in, or where what follows is still to be loaded. */
export async function findFirstUnread(state: ChatState, roomId: string): Promise<FirstUnread | undefined> {
  const kit = state.chatDbKitRef.value;
  const readUntil = await readUntilOf(state, roomId);
  if (!kit || !readUntil || (await wholeAround(kit, roomId, readUntil)).upTo < Infinity) return undefined;
  const isUnread = (row: LocalMessage) =>
    row.senderId !== state.accountAddress.value && row.type !== "system" && !isDeletedMessage(row);
  const later = await kit.messages.getMessagesAfter(roomId, readUntil, LOOKED_THROUGH, clearedAtOf(state, roomId));
  const first = later.find(isUnread);
  return first && { id: first.eventId ?? first.clientId, readUntil, count: await countAfter(state, roomId, readUntil) };
}
