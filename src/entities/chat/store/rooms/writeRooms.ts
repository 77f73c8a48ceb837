/** Writes room changes from the Matrix client: first into the mirror that the views show, then into the database. */
import { mergeRoom, newRoom, type RoomSyncInput } from "#entities/chat/db/index";
import type { LocalRoom } from "#entities/chat/types";
import { yieldToEventLoop } from "#shared/lib/async/eventLoop";
import type { ChatState } from "../state";
import { roomOf, showRows } from "./roomMirror";

const ROWS_PER_WRITE = 100;

/** Once a room has a message, its time of activity comes from the messages, not from the client. */
function merge(state: ChatState, { updatedAt, ...input }: RoomSyncInput): LocalRoom | undefined {
  const row = roomOf(state, input.id);
  if (!row) return newRoom({ ...input, updatedAt });
  return mergeRoom(row, row.lastMessageTimestamp ? input : { ...input, updatedAt });
}

/**
 * Updates the views at once, and resolves after the database is written. Changes that could not be stored are written with
 * the next refresh.
 */
export async function writeChangedRooms(state: ChatState, rooms: readonly RoomSyncInput[]): Promise<void> {
  const { unstoredRooms } = state.rooms;
  const rows: LocalRoom[] = [];
  const changed: RoomSyncInput[] = [];
  for (const input of rooms) {
    const row = state.members.leavingRooms.has(input.id) ? undefined : merge(state, input);
    if (row) rows.push(row);
    if (row || unstoredRooms.has(input.id)) changed.push(input);
  }
  showRows(state, rows);
  const inputs = changed.map((input) => ({ ...unstoredRooms.get(input.id), ...input }));
  for (const input of inputs) unstoredRooms.set(input.id, input);
  await storeRooms(state, inputs);
}

async function storeRooms(state: ChatState, inputs: readonly RoomSyncInput[]): Promise<void> {
  const { unstoredRooms } = state.rooms;
  for (let start = 0; start < inputs.length; start += ROWS_PER_WRITE) {
    if (start) await yieldToEventLoop();
    const batch = inputs.slice(start, start + ROWS_PER_WRITE);
    try {
      await state.chatDbKitRef.value?.rooms.bulkSyncRooms(batch);
      // a newer change of the same room may be waiting by now
      for (const input of batch) if (unstoredRooms.get(input.id) === input) unstoredRooms.delete(input.id);
    } catch (error) {
      if (!state.closeSignal.aborted) console.warn("[chat-store] rooms could not be stored:", error);
    }
  }
}

/** Shows a change that the user has just made, before the client receives it. Does nothing for a room that is not listed. */
export function changeRoom(state: ChatState, id: string, changes: Partial<LocalRoom>): void {
  if (roomOf(state, id)) void writeChangedRooms(state, [{ id, ...changes }]);
}

/** Shows a room that was just created or found, before the client receives it. */
export const addRoom = (state: ChatState, room: RoomSyncInput): Promise<void> => writeChangedRooms(state, [room]);
