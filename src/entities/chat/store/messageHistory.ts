/** Older messages of a room: from the server into the database. */
import type { Room } from "matrix-js-sdk";
import type { ChatState } from "./state";

/** Loads the room's recent history. */
export async function loadRoomMessages(
  _state: ChatState,
  roomId: string,
  _options: { waitForSdk?: boolean } = {},
): Promise<void> {
  throw new Error(`History of ${roomId}: not built yet`);
}

/** The sync left a hole before the room's newest events. */
export function handleTimelineReset(_state: ChatState, _room: Room): void {}
