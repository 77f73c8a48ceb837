/**
 * The account's rooms as the screens know them: the joined and invited rows of the table `rooms`, mirrored in memory. A row is
 * never changed in place, so that views notice. To change one, see `writeRooms.ts`.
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
  state.rooms.unstoredRooms.delete(roomId); // it would bring the room back
  if (!state.rooms.storedRoomMap.value.delete(roomId)) return;
  triggerRef(state.rooms.storedRoomMap);
  showChangedRowsNow(state, [roomId]);
}
