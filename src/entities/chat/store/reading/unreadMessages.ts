/** Which messages the user has not read yet, by what is stored here. */
import { isDeletedMessage } from "#entities/chat/db/index";
import type { LocalMessage } from "#entities/chat/types";
import { clearedAtOf } from "../conversation/clearedHistory";
import { holesOf, wholeAround } from "../conversation/findHoles";
import { changeRoom } from "../rooms/roomIndex";
import type { ChatState } from "../state";
import { newestReceiptOf } from "./signsOfReading";

/** A message in the open conversation is mostly read before this is over. */
const READING_MS = 500;
/** Who has written so many messages since has read those before. */
const LOOKED_THROUGH = 100;

export interface FirstUnread {
  id: string;
  /** Up to this time everything is read. */
  readUntil: number;
  /** Missing as long as some of them are still at the server. */
  count?: number;
  /** How many messages can be shown from there on without a gap; no more than `LOOKED_THROUGH` are counted. */
  shown: number;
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

/** What was read elsewhere, by the last event that the server was told of or that the user wrote. */
function readElsewhereUntil({ service }: ChatState, roomId: string): number {
  const room = service.getRoom(roomId);
  const receipt = room && newestReceiptOf(room, service.getUserId() ?? "");
  return room?.findEventById(receipt?.eventId ?? "")?.getTs() ?? 0;
}

/** Notes up to when everything is read, and what is left. In one step: reading and new messages often meet. */
export async function recountUnread(state: ChatState, roomId: string, readUntil = 0): Promise<void> {
  const kit = state.chatDbKitRef.value;
  const unreadCount = await kit?.db.changeMessages(async () => {
    await kit.rooms.markAsRead(roomId, readUntil);
    const since = (await readUntilOf(state, roomId)) || readElsewhereUntil(state, roomId);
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
  if (!kit || !readUntil) return undefined;
  const clearedAt = clearedAtOf(state, roomId);
  const { after, upTo: wholeUpTo } = await wholeAround(kit, roomId, readUntil);
  const [newestHole] = await holesOf(kit, roomId);
  const upTo = newestHole && !newestHole.token ? newestHole.after : wholeUpTo; // what it lacks is not known yet
  if (after > Math.max(readUntil, clearedAt)) return undefined;
  const isUnread = (row: LocalMessage) =>
    row.senderId !== state.accountAddress.value && row.type !== "system" && !isDeletedMessage(row);
  const later = await kit.messages.getMessagesAfter(roomId, readUntil, LOOKED_THROUGH, clearedAt);
  const shown = later.filter(({ timestamp }) => timestamp <= upTo);
  const at = shown.findIndex(isUnread);
  if (at < 0) return undefined;
  const { eventId, clientId } = shown[at];
  const count = upTo < Infinity ? undefined : await countAfter(state, roomId, readUntil);
  return { id: eventId ?? clientId, readUntil, count, shown: shown.length - at };
}
