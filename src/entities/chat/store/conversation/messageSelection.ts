/** The messages that the user has selected. They are kept whole, since the list may have scrolled on and dropped them. */
import type { DisplayMessage } from "#entities/chat/types";
import type { ChatState } from "../state";

/** Stays the same when the server confirms the message. */
const keyOf = ({ _key, id }: DisplayMessage) => _key ?? id;

export const isSelected = ({ conversation }: ChatState, message: DisplayMessage): boolean =>
  conversation.selectedMessages.value.has(keyOf(message));

export function enterSelectionMode({ conversation }: ChatState, message: DisplayMessage): void {
  conversation.selectionMode.value = true;
  conversation.selectedMessages.value = new Map([[keyOf(message), message]]);
}

export function exitSelectionMode({ conversation }: ChatState): void {
  conversation.selectionMode.value = false;
  conversation.selectedMessages.value = new Map();
}

export function toggleSelection({ conversation }: ChatState, message: DisplayMessage): void {
  const selected = new Map(conversation.selectedMessages.value);
  if (!selected.delete(keyOf(message))) selected.set(keyOf(message), message);
  conversation.selectedMessages.value = selected;
}
