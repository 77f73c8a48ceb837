/** Which messages the user has not read yet, by what is stored here. */
import { isDeletedMessage } from "#entities/chat/db/index";
import type { LocalMessage } from "#entities/chat/types";
import { clearedAtOf } from "../conversation/clearedHistory";
import { wholeAround } from "../conversation/findHoles";
import { setUnreadCount } from "../rooms/unreadCounts";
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

/** Everything up to a time is read now. */
export async function countUnreadSince(state: ChatState, roomId: string, timestamp: number): Promise<void> {
  const unread = await countAfter(state, roomId, Math.max(timestamp, await readUntilOf(state, roomId)));
  await state.chatDbKitRef.value?.rooms.markAsRead(roomId, timestamp, unread);
  setUnreadCount(state, roomId, unread, "read");
}

/** Something has come that the server does not count for us: into the conversation on screen, or into a muted one. */
export function countSoon(state: ChatState, roomId: string): void {
  const timer = `unread in ${roomId}`;
  if (state.timers.isRunning(timer)) return;
  state.timers.start(timer, READING_MS, async () => {
    await state.chatDbKitRef.value?.eventWriter.flushWriteBuffer();
    const readUntil = await readUntilOf(state, roomId);
    if (readUntil) setUnreadCount(state, roomId, await countAfter(state, roomId, readUntil), "new message");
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
