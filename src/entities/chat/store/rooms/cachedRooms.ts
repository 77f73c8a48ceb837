/** The room list before the Matrix client has one: from the last account's database, and rooms just made here. */
import { ChatDatabase, RoomRepository } from "#entities/chat/db/index";
import type { DisplayRoom, LocalRoom } from "#entities/chat/types";
import { loadProfilesForRoomIds } from "../people/memberNames";
import { roomFromLocal } from "./roomFromLocal";
import { changeRoom, putRooms, replaceRooms, roomOf } from "./roomIndex";
import type { ChatState } from "../state";
import { storedRoomFromDisplay } from "./writeRooms";

const FIRST_ROOMS = 15;

async function readRooms(address: string): Promise<LocalRoom[]> {
  const database = new ChatDatabase(address);
  try {
    return await new RoomRepository(database).getAllRooms();
  } finally {
    database.close();
  }
}

export async function loadCachedRooms(state: ChatState, address: string): Promise<void> {
  if (state.roomIndex.value.size) return;
  try {
    const rows = await readRooms(address);
    if (state.roomIndex.value.size || !rows.length) return;
    const timeOf = (row: LocalRoom) => row.lastMessageTimestamp || row.updatedAt || 0;
    const rooms = rows.sort((a, b) => timeOf(b) - timeOf(a)).map((row) => roomFromLocal(state, row));
    replaceRooms(state, rooms);
    state.namesReady.value = true;
    const first = rooms.slice(0, FIRST_ROOMS).map(({ id }) => id);
    loadProfilesForRoomIds(state, first);
  } catch (error) {
    console.warn("[chat-store] loadCachedRooms failed:", error);
  }
}

/** For a room that was just made or found, before the sync tells of it. */
export async function addRoom(state: ChatState, room: DisplayRoom): Promise<void> {
  if (roomOf(state, room.id)) changeRoom(state, room.id, room);
  else putRooms(state, [room]);
  const { historyVisibility: _, ...row } = storedRoomFromDisplay(roomOf(state, room.id)!, null);
  try {
    // a room without messages is no newer than its last one
    await state.chatDbKitRef.value?.rooms.bulkSyncRooms([
      { ...row, lastMessageTimestamp: room.lastMessage?.timestamp },
    ]);
  } catch (error) {
    console.warn("[chat-store] addRoom: room could not be stored:", error);
  }
}
