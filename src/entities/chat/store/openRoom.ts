/** Opening a room, and closing it. */
import type { ChatState } from "./state";

export function setActiveRoom(state: ChatState, roomId: string | null): void {
  state.activeRoomId.value = roomId;
}
