import type { ChatState } from "../state";

export function enterSelectionMode(state: ChatState, messageId: string): void {
  state.selectionMode.value = true;
  state.selectedMessageIds.value = new Set([messageId]);
}

export function exitSelectionMode(state: ChatState): void {
  state.selectionMode.value = false;
  state.selectedMessageIds.value = new Set();
}

export function toggleSelection(state: ChatState, messageId: string): void {
  const selected = new Set(state.selectedMessageIds.value);
  if (!selected.delete(messageId)) selected.add(messageId);
  state.selectedMessageIds.value = selected;
}
