/**
 * The room list as the Matrix client has it, one record per room. A record is never changed in place: whatever is shown
 * of it changes with the record, so that views notice.
 */
import { triggerRef } from "vue";
import type { DisplayRoom } from "#entities/chat/types";
import type { ChatState } from "../state";

export const roomOf = (state: ChatState, roomId: string): DisplayRoom | undefined => state.roomIndex.value.get(roomId);

/** As the client knows it, or the database for as long as there is no connection. */
export const shownRoom = (state: ChatState, roomId: string): DisplayRoom | undefined =>
  roomOf(state, roomId) ?? state.sortedRooms.value.find(({ id }) => id === roomId);

export function putRooms(state: ChatState, rooms: DisplayRoom[]): void {
  for (const room of rooms) state.roomIndex.value.set(room.id, room);
  if (rooms.length) triggerRef(state.roomIndex);
}

export function replaceRooms(state: ChatState, rooms: DisplayRoom[]): void {
  state.roomIndex.value = new Map(rooms.map((room) => [room.id, room]));
}

/** Does nothing for a room without a record. */
export function changeRoom(state: ChatState, roomId: string, changes: Partial<DisplayRoom>): void {
  const room = roomOf(state, roomId);
  if (room) putRooms(state, [{ ...room, ...changes }]);
}

export function dropRooms(state: ChatState, roomIds: string[]): void {
  const dropped = roomIds.filter((roomId) => state.roomIndex.value.delete(roomId));
  if (dropped.length) triggerRef(state.roomIndex);
}
