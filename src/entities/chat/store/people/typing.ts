import { triggerRef } from "vue";
import { addressFromMatrixId } from "#entities/chat/messages/index";
import type { ChatState } from "../state";

export function setTypingUsers(state: ChatState, roomId: string, addresses: string[]): void {
  if (addresses.length) state.typing.value.set(roomId, addresses);
  else state.typing.value.delete(roomId);
  triggerRef(state.typing);
}

export const getTypingUsers = (state: ChatState, roomId: string): string[] => state.typing.value.get(roomId) ?? [];

export function showTyping(state: ChatState, roomId: string, userId: string, isTyping: boolean): void {
  const address = addressFromMatrixId(userId);
  const rest = getTypingUsers(state, roomId).filter((other) => other !== address);
  setTypingUsers(state, roomId, isTyping ? [...rest, address] : rest);
}
