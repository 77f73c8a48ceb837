/** How many messages are unread, in each room and in all. */
import type { MatrixEvent, NotificationCountType, Room } from "matrix-js-sdk";
import { triggerRef } from "vue";
import { liveTimelineEvents } from "../clientRoom";
import { changeRoom, roomOf } from "./roomIndex";
import { isHiddenRoom, showChangedRowsNow } from "./sortedRooms";
import type { ChatState } from "../state";

/**
 * The server does not count the messages of muted rooms, and learns late what was read in the open one: for them the count
 * kept here stands.
 */
export const isCountedHere = (state: ChatState, roomId: string): boolean =>
  roomId === state.activeRoomId.value || state.mutedRoomIds.value.has(roomId);

export function unreadCountOf(state: ChatState, room: Room): number {
  const { roomId } = room;
  const row = state.storedRoomMap.value.get(roomId);
  const kept = row?.unreadCount ?? roomOf(state, roomId)?.unreadCount;
  if (kept !== undefined && isCountedHere(state, roomId)) return kept;
  // it has not told yet that it knows what was read here, perhaps before a restart
  const readUntil = Math.max(
    row?.lastReadInboundTs ?? 0,
    state.pendingReceipts.get(roomId)?.timestamp ?? 0,
    state.confirmedReceiptTs.get(roomId) ?? 0,
  );
  const pushed = state.pushedAhead.get(roomId) ?? 0;
  const events = liveTimelineEvents(room);
  const newest = events.findLast((event) => !state.service.isMe(event.getSender() ?? "")) ?? events.at(-1);
  if (readUntil && readUntil >= (newest?.getTs() ?? Infinity)) return pushed;
  const atServer = serverCountOf(room);
  return (atServer && Math.max(0, atServer - attendedCallsIn(state, room))) + pushed;
}

/** The server counts each call that rings until it is told of reading. Who takes, refuses or returns it has not missed it. */
function attendedCallsIn({ service }: ChatState, room: Room): number {
  const events = liveTimelineEvents(room);
  const told = room.getReadReceiptForUserId(service.getUserId() ?? "", true)?.eventId;
  const calls = events.slice(events.findLastIndex((event) => event.getId() === told) + 1);
  const isOwn = (event: MatrixEvent) => service.isMe(event.getSender() ?? "");
  const lastOwn = calls.findLastIndex((event) => isOwn(event) && event.getType().startsWith("m.call."));
  return calls.slice(0, lastOwn + 1).filter((event) => event.getType() === "m.call.invite" && !isOwn(event)).length;
}

export const serverCountOf = (room: Room): number =>
  room.getUnreadNotificationCount("total" as NotificationCountType.Total) ?? 0;

/** Sets a room's count everywhere; `reason` names the caller should the database refuse. */
export function setUnreadCount(state: ChatState, roomId: string, unread: number, reason: string): void {
  const unreadCount = Math.max(0, unread);
  const record = roomOf(state, roomId);
  const row = state.storedRoomMap.value.get(roomId);
  if (record && record.unreadCount !== unreadCount) changeRoom(state, roomId, { unreadCount });
  if (!row || row.unreadCount === unreadCount) return;
  state.storedRoomMap.value.set(roomId, { ...row, unreadCount });
  triggerRef(state.storedRoomMap);
  showChangedRowsNow(state, [roomId]);
  state.chatDbKitRef.value?.rooms
    .setUnreadCount(roomId, unreadCount)
    .catch((error: unknown) => console.warn(`[chat-store] unread count not stored (${reason}):`, error));
}

/** A push was quicker than the sync. */
export function countPushedMessage({ pushedAhead }: ChatState, roomId: string): void {
  pushedAhead.set(roomId, (pushedAhead.get(roomId) ?? 0) + 1);
}

/** Somebody wrote into a room that is not on screen. */
export function countNewMessage(state: ChatState, roomId: string): void {
  const room = state.service.getRoom(roomId);
  const known = state.storedRoomMap.value.get(roomId)?.unreadCount ?? roomOf(state, roomId)?.unreadCount ?? 0;
  setUnreadCount(
    state,
    roomId,
    !room || isCountedHere(state, roomId) ? known + 1 : unreadCountOf(state, room),
    "new message",
  );
}

/** Takes over the server's counts: what was read on another device is read here too. */
export async function syncAllUnreadFromMatrix(state: ChatState): Promise<void> {
  const { service } = state;
  if (!service.isReady()) return;
  const differing = service
    .getRooms()
    .filter(({ roomId }) => !isCountedHere(state, roomId))
    .map((room) => ({ id: room.roomId, serverUnreadCount: unreadCountOf(state, room) }))
    .filter(({ id, serverUnreadCount }) => {
      const row = state.storedRoomMap.value.get(id);
      return row && row.unreadCount !== serverUnreadCount;
    });
  try {
    await state.chatDbKitRef.value?.rooms.bulkSyncRooms(differing);
  } catch (error) {
    console.warn("[chat-store] syncAllUnreadFromMatrix failed:", error);
  }
}

export function countUnread(state: ChatState): number {
  const rows = [...state.storedRoomMap.value.values()];
  const counted = rows.length ? rows.filter((row) => !isHiddenRoom(state, row)) : [...state.roomIndex.value.values()];
  return counted.reduce((sum, { unreadCount }) => sum + unreadCount, 0);
}
