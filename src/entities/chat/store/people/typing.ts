import { triggerRef } from "vue";
import { addressFromMatrixId } from "#entities/chat/messages/index";
import type { ChatState } from "../state";

export function setTypingUsers(state: ChatState, roomId: string, addresses: string[]): void {
  if (addresses.length) state.people.typing.value.set(roomId, addresses);
  else state.people.typing.value.delete(roomId);
  triggerRef(state.people.typing);
}

/** For a broken connection, which doesn't report when people stop typing. */
export const forgetTyping = ({ people }: ChatState): void => void (people.typing.value = new Map());

export const getTypingUsers = ({ people }: ChatState, roomId: string): string[] =>
  people.typing.value.get(roomId) ?? [];

export function showTyping(state: ChatState, roomId: string, userId: string, isTyping: boolean): void {
  const address = addressFromMatrixId(userId);
  const others = getTypingUsers(state, roomId).filter((other) => other !== address);
  setTypingUsers(state, roomId, isTyping ? [...others, address] : others);
}
