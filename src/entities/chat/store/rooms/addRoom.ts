import type { DisplayRoom } from "#entities/chat/types";
import { changeRoom, putRooms, roomOf } from "./roomIndex";
import type { ChatState } from "../state";
import { storedRoomFromDisplay } from "./writeRooms";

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
