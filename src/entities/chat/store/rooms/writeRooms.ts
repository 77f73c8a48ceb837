/** Takes what the Matrix client tells of rooms: at once into what is shown, then into the database. */
import { mergeRoom, newRoom, type RoomSyncInput } from "#entities/chat/db/index";
import type { LocalRoom } from "#entities/chat/types";
import { yieldToEventLoop } from "#shared/lib/async/eventLoop";
import type { ChatState } from "../state";
import { roomOf, showRows } from "./roomMirror";

const ROWS_PER_WRITE = 100;

/** What a room is like for the client; how it came to its last message is told by the messages. */
function merge(state: ChatState, { updatedAt, ...input }: RoomSyncInput): LocalRoom | undefined {
  const row = roomOf(state, input.id);
  if (!row) return newRoom({ ...input, updatedAt });
  return mergeRoom(row, row.lastMessageTimestamp ? input : { ...input, updatedAt });
}

/** The views have it when this returns; it resolves when it is stored. What could not be stored is tried with the next refresh. */
export async function writeChangedRooms(state: ChatState, rooms: readonly RoomSyncInput[]): Promise<void> {
  const { unstoredRooms } = state.rooms;
  const changed = rooms.flatMap((input) => {
    const row = !state.members.leavingRooms.has(input.id) && merge(state, input);
    return row || unstoredRooms.has(input.id) ? [{ input, row }] : [];
  });
  showRows(
    state,
    changed.flatMap(({ row }) => row || []),
  );
  const inputs = changed.map(({ input }) => ({ ...unstoredRooms.get(input.id), ...input }));
  for (const input of inputs) unstoredRooms.set(input.id, input);
  for (let start = 0; start < inputs.length; start += ROWS_PER_WRITE) {
    if (start) await yieldToEventLoop();
    const some = inputs.slice(start, start + ROWS_PER_WRITE);
    try {
      await state.chatDbKitRef.value?.rooms.bulkSyncRooms(some);
      for (const input of some) if (unstoredRooms.get(input.id) === input) unstoredRooms.delete(input.id);
    } catch (error) {
      if (!state.closeSignal.aborted) console.warn("[chat-store] rooms could not be stored:", error);
    }
  }
}

/** For what the user has just changed: the client hears of it later. Does nothing for a room that is not listed. */
export function changeRoom(state: ChatState, id: string, changes: Partial<LocalRoom>): void {
  if (roomOf(state, id)) void writeChangedRooms(state, [{ id, ...changes }]);
}

/** For a room that was just made or found, before the sync tells of it. */
export const addRoom = (state: ChatState, room: RoomSyncInput): Promise<void> => writeChangedRooms(state, [room]);
