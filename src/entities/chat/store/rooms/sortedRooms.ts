/** Sorts the room list: pinned rooms first, then by latest activity. */
import { watch } from "vue";
import { accountHexId, matrixId } from "#entities/chat/identifiers";
import { yieldToEventLoop } from "#shared/lib/async/eventLoop";
import type { DisplayRoom, LocalRoom } from "#entities/chat/types";
import { roomFromLocal } from "./roomFromLocal";
import type { ChatState } from "../state";

const DEBOUNCE_MS = 220;
const MAX_WAIT_MS = 1500;
/** With more changed rooms than this, the whole list is sorted again. */
const MAX_PATCHED_ROOMS = 100;
const ROWS_PER_SLICE = 5000;

/** World-readable groups are streams, which the list leaves out. A conversation of two never becomes one. */
export const isStream = ({ isGroup, peer }: LocalRoom, visibility?: string | null): boolean =>
  visibility === "world_readable" && isGroup !== false && !peer;

/** Streams, conversations with ignored people, and invitations from them. */
export function isHiddenRoom(state: ChatState, row: LocalRoom): boolean {
  if (isStream(row, row.historyVisibility)) return true;
  const ignored = state.members.ignoredUserIds.value;
  if (!ignored.size) return false;
  const ownId = state.service.getUserId() ?? "";
  if (row.membership === "invite") {
    const inviter = state.service.getRoom(row.id)?.getMember(ownId)?.events.member?.getSender();
    if (inviter && ignored.has(inviter)) return true;
  }
  if (row.isGroup) return false;
  const own = accountHexId(ownId);
  const peers = row.members.filter((member) => member !== own);
  return !!own && peers.length === 1 && ignored.has(matrixId(peers[0]));
}

function activityOf(state: ChatState, room: DisplayRoom): number {
  const row = state.rooms.storedRoomMap.value.get(room.id);
  return row?.lastMessageTimestamp || row?.updatedAt || room.updatedAt || 0;
}

function sortRooms(state: ChatState, rooms: DisplayRoom[]): DisplayRoom[] {
  const pinned = state.rooms.pinnedRoomIds.value;
  return rooms
    .map((room) => ({ room, activity: activityOf(state, room), isPinned: pinned.has(room.id) }))
    .sort((a, b) => Number(b.isPinned) - Number(a.isPinned) || b.activity - a.activity)
    .map(({ room }) => room);
}

export async function rebuildSortedRooms(state: ChatState): Promise<void> {
  state.timers.clear("rebuild rooms");
  state.rooms.unsortedRoomIds.clear(); // rooms that change from now on are patched afterwards
  const rows = [...state.rooms.storedRoomMap.value.values()];
  const rooms: DisplayRoom[] = [];
  for (let start = 0; start < rows.length; start += ROWS_PER_SLICE) {
    if (start) await yieldToEventLoop();
    for (const row of rows.slice(start, start + ROWS_PER_SLICE))
      if (!isHiddenRoom(state, row)) rooms.push(roomFromLocal(row));
  }
  state.rooms.sortedRooms.value = sortRooms(state, rooms);
}

function scheduleSortedRebuild(state: ChatState): void {
  if (!state.timers.isRunning("rebuild rooms"))
    state.timers.start("rebuild rooms", 50, () => void rebuildSortedRooms(state));
}

/** Where to insert a room into the sorted list: a binary search among the pinned rooms, or among the others. */
function insertionIndex(state: ChatState, rooms: DisplayRoom[], room: DisplayRoom): number {
  const pinned = state.rooms.pinnedRoomIds.value;
  let end = rooms.findIndex(({ id }) => !pinned.has(id));
  if (end < 0) end = rooms.length;
  let start = 0;
  if (!pinned.has(room.id)) [start, end] = [end, rooms.length];
  const activity = activityOf(state, room);
  while (start < end) {
    const middle = (start + end) >> 1;
    if (activityOf(state, rooms[middle]) > activity) start = middle + 1;
    else end = middle;
  }
  return start;
}

/** Updates the entries and positions of these rooms from their stored rows. */
export function patchSortedRooms(state: ChatState, roomIds: Iterable<string>): void {
  const shown = state.rooms.sortedRooms.value;
  const changed = new Map<string, DisplayRoom | undefined>();
  for (const roomId of roomIds) {
    const row = state.rooms.storedRoomMap.value.get(roomId);
    const room = row && !isHiddenRoom(state, row) ? roomFromLocal(row) : undefined;
    if (room !== shown.find(({ id }) => id === roomId)) changed.set(roomId, room);
  }
  if (!changed.size) return;
  // all of them are taken out first: the binary search needs a sorted list
  const rooms = shown.filter(({ id }) => !changed.has(id));
  for (const room of changed.values()) if (room) rooms.splice(insertionIndex(state, rooms, room), 0, room);
  state.rooms.sortedRooms.value = rooms;
}

export function showChangedRows(state: ChatState): void {
  state.timers.clear("changed rows debounce");
  state.timers.clear("changed rows at the latest");
  if (state.rooms.unsortedRoomIds.size > MAX_PATCHED_ROOMS) return scheduleSortedRebuild(state);
  const roomIds = [...state.rooms.unsortedRoomIds];
  state.rooms.unsortedRoomIds.clear();
  patchSortedRooms(state, roomIds);
}

/** Shows changed rows after a short debounce, so that a burst of changes moves the list only once. */
export function queueChangedRows(state: ChatState, roomIds: string[]): void {
  for (const roomId of roomIds) state.rooms.unsortedRoomIds.add(roomId);
  state.timers.start("changed rows debounce", DEBOUNCE_MS, () => showChangedRows(state));
  if (!state.timers.isRunning("changed rows at the latest"))
    state.timers.start("changed rows at the latest", MAX_WAIT_MS, () => showChangedRows(state));
}

/** Shows changed rows with the next frame: after an action of the user, or a refresh. */
export function showChangedRowsNow(state: ChatState, roomIds: string[] = []): void {
  for (const roomId of roomIds) state.rooms.unsortedRoomIds.add(roomId);
  state.timers.start("changed rows debounce", 16, () => showChangedRows(state));
}

export const watchSortedRooms = (state: ChatState) =>
  watch([state.rooms.pinnedRoomIds, state.members.ignoredUserIds], () => scheduleSortedRebuild(state));
