/**
 * The rooms that the screens show: the joined and invited rows of the table `rooms`, mirrored in memory. Rows are never
 * changed in place, since views would not notice. To change one, see `writeRooms.ts`.
 */
import { triggerRef } from "vue";
import type { DisplayRoom, LocalRoom } from "#entities/chat/types";
import type { ChatState } from "../state";
import { roomFromLocal } from "./roomFromLocal";
import { showChangedRowsNow } from "./sortedRooms";

export const roomOf = (state: ChatState, roomId: string): LocalRoom | undefined =>
  state.rooms.storedRoomMap.value.get(roomId);

export function shownRoom(state: ChatState, roomId: string): DisplayRoom | undefined {
  const row = roomOf(state, roomId);
  return row && roomFromLocal(row);
}

export function showRows(state: ChatState, rows: readonly LocalRoom[]): void {
  if (!rows.length) return;
  for (const row of rows) state.rooms.storedRoomMap.value.set(row.id, row);
  triggerRef(state.rooms.storedRoomMap);
  showChangedRowsNow(
    state,
    rows.map(({ id }) => id),
  );
}

export function hideRow(state: ChatState, roomId: string): void {
  state.rooms.unstoredRooms.delete(roomId); // otherwise the next refresh would show the room again
  if (!state.rooms.storedRoomMap.value.delete(roomId)) return;
  triggerRef(state.rooms.storedRoomMap);
  showChangedRowsNow(state, [roomId]);
}
