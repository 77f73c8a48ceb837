/** The messages that the user has chosen, kept as records: the list on screen may have moved away from them. */
import type { DisplayMessage } from "#entities/chat/types";
import type { ChatState } from "../state";

/** Stays the same when the server confirms the message. */
const keyOf = ({ _key, id }: DisplayMessage) => _key ?? id;

export const isSelected = (state: ChatState, message: DisplayMessage): boolean =>
  state.selectedMessages.value.has(keyOf(message));

export function enterSelectionMode(state: ChatState, message: DisplayMessage): void {
  state.selectionMode.value = true;
  state.selectedMessages.value = new Map([[keyOf(message), message]]);
}

export function exitSelectionMode(state: ChatState): void {
  state.selectionMode.value = false;
  state.selectedMessages.value = new Map();
}

export function toggleSelection(state: ChatState, message: DisplayMessage): void {
  const selected = new Map(state.selectedMessages.value);
  if (!selected.delete(keyOf(message))) selected.set(keyOf(message), message);
  state.selectedMessages.value = selected;
}
