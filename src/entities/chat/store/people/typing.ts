import { triggerRef } from "vue";
import type { ChatState } from "../state";

export function setTypingUsers(state: ChatState, roomId: string, addresses: string[]): void {
  if (addresses.length) state.typing.value.set(roomId, addresses);
  else state.typing.value.delete(roomId);
  triggerRef(state.typing);
}

export const getTypingUsers = (state: ChatState, roomId: string): string[] => state.typing.value.get(roomId) ?? [];
