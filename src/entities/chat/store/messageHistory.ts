/** Older messages of a room: from the server into the database. */
import type { ChatState } from "./state";

/** Loads the room's recent history. */
export async function loadRoomMessages(
  _state: ChatState,
  roomId: string,
  _options: { waitForSdk?: boolean } = {},
): Promise<void> {
  throw new Error(`History of ${roomId}: not built yet`);
}
