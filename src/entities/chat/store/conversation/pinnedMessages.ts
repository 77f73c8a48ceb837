/** The pinned messages of the open room. */
import { localToMessages } from "#entities/chat/db/index";
import type { DisplayMessage } from "#entities/chat/types";
import { fetchMessage } from "../events/changedMessages";
import { clearedAtOf } from "./clearedHistory";
import { stateContent } from "../clientRoom";
import type { ChatState } from "../state";

const PINNED = "m.room.pinned_events";

const idsIn = (content?: Record<string, unknown> | null): string[] =>
  Array.isArray(content?.pinned) ? content.pinned.filter((id) => typeof id === "string") : [];

/** Each may have to be asked for. */
const MOST_SHOWN = 50;

/** Shows the newest of these messages in the order given: from the database, and from the server where a message was never loaded. */
async function showPinned(state: ChatState, roomId: string, pinned: string[]): Promise<void> {
  const ids = pinned.slice(-MOST_SHOWN);
  const rows = (await state.chatDbKitRef.value?.messages.getByEventIds(ids)) ?? [];
  const stored = new Map(localToMessages(rows, undefined, state.accountAddress.value).map((row) => [row.id, row]));
  const messages = await Promise.all(ids.map((id) => stored.get(id) ?? fetchMessage(state, roomId, id)));
  if (roomId !== state.activeRoomId.value) return;
  const clearedAt = clearedAtOf(state, roomId);
  const isShown = (message?: DisplayMessage) => !!message && !message.deleted && message.timestamp > clearedAt;
  state.pinnedMessages.value = messages.filter(isShown) as DisplayMessage[];
  const last = Math.max(0, state.pinnedMessages.value.length - 1);
  state.pinnedMessageIndex.value = Math.min(state.pinnedMessageIndex.value, last);
}

export async function loadPinnedMessages(state: ChatState, roomId: string): Promise<void> {
  const room = state.service.getRoom(roomId);
  try {
    await showPinned(state, roomId, idsIn(room && stateContent(room, PINNED)));
  } catch (error) {
    console.warn("[chat-store] loadPinnedMessages error:", error);
  }
}

/** A message was edited or deleted, here or elsewhere; pinned, it is shown in two places. */
export async function updatePinned(state: ChatState, roomId: string, messageId: unknown): Promise<void> {
  if (state.pinnedMessages.value.some(({ id }) => id === messageId)) await loadPinnedMessages(state, roomId);
}

/**
 * Changes the list as the server has it now: one that this device remembers may be outdated, and is written as a whole. For
 * the same reason one change waits for the other.
 */
async function changePinned(state: ChatState, change: (ids: string[]) => string[]): Promise<void> {
  const roomId = state.activeRoomId.value;
  const { service } = state;
  if (!roomId || !service.client || !service.getRoom(roomId)) throw new Error("not connected");
  await service.inTurn(`pins ${roomId}`, async () => {
    const content = await service.client!.getStateEvent(roomId, PINNED, "").catch((error: { httpStatus?: number }) => {
      if (error.httpStatus === 404) return {}; // nothing was ever pinned
      throw error;
    });
    const known = idsIn(content);
    const pinned = change(known);
    if (pinned.length !== known.length) await service.sendStateEvent(roomId, PINNED, { pinned });
    await showPinned(state, roomId, pinned);
  });
}

/** False when the server refused. */
export async function pinMessage(state: ChatState, eventId: string): Promise<boolean> {
  try {
    await changePinned(state, (ids) => (ids.includes(eventId) ? ids : [...ids, eventId]));
  } catch (error) {
    console.warn("[chat-store] pinMessage error:", error);
    return false;
  }
  const index = state.pinnedMessages.value.findIndex(({ id }) => id === eventId);
  if (index >= 0) state.pinnedMessageIndex.value = index;
  return true;
}

/** False when the server refused. */
export async function unpinMessage(state: ChatState, eventId: string): Promise<boolean> {
  try {
    await changePinned(state, (ids) => ids.filter((id) => id !== eventId));
  } catch (error) {
    console.warn("[chat-store] unpinMessage error:", error);
    return false;
  }
  return true;
}

export function cyclePinnedMessage(state: ChatState, step: number): void {
  const { length } = state.pinnedMessages.value;
  if (length) state.pinnedMessageIndex.value = (state.pinnedMessageIndex.value + step + length) % length;
}
