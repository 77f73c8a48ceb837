/**
 * The messages on screen: the newest stored ones of the open room, kept current by a live query, or a stretch of older
 * history that was jumped to.
 */
import { watch } from "vue";
import { localToMessages, useLiveQuery } from "#entities/chat/db/index";
import type { DisplayMessage, LocalMessage } from "#entities/chat/types";
import { isEqual } from "#shared/lib/isEqual";
import { loadRoomMessages } from "./loadHistory";
import { shownAfter } from "./findHoles";
import type { ChatState } from "../state";

export const FIRST_WINDOW = 50;
const WINDOW_STEP = 25;
const GROWTH_DELAY_MS = 200;

async function readWindow(state: ChatState): Promise<LocalMessage[]> {
  const roomId = state.activeRoomId.value;
  const kit = state.chatDbKitRef.value;
  if (!roomId || !kit) return [];
  if (state.isDetachedFromLatest.value)
    return kit.messages.getByEventIds(state.detachedMessages.value.map(({ id }) => id));
  const limit = state.effectiveWindowSize.value;
  return kit.messages.getMessages(roomId, limit, undefined, await shownAfter(kit, roomId));
}

export function watchMessageWindow(state: ChatState): void {
  watch(
    state.messageWindowSize,
    (size, previous) => {
      const apply = () => void (state.effectiveWindowSize.value = size);
      if (size > previous) state.timers.start("message window", GROWTH_DELAY_MS, apply);
      else {
        state.timers.clear("message window");
        apply();
      }
    },
    { flush: "sync" },
  );
  const { data } = useLiveQuery(
    () => readWindow(state),
    [state.activeRoomId, state.chatDbKitRef, state.effectiveWindowSize, state.detachedMessages],
    [],
  );
  watch(
    data,
    (rows) => {
      state.storedMessages.value = rows;
      state.storedMessagesReady.value = true;
    },
    { flush: "sync" },
  );
}

function shownMessages(state: ChatState): DisplayMessage[] {
  const roomId = state.activeRoomId.value;
  if (!roomId) return [];
  const rows = state.storedMessages.value;
  const readUntil = state.storedRoomMap.value.get(roomId)?.lastReadOutboundTs ?? 0;
  // right after a change of rooms these are still the other room's
  const stored = rows[0]?.roomId === roomId ? localToMessages(rows, readUntil, state.accountAddress.value) : [];
  if (!state.isDetachedFromLatest.value) return stored;
  const current = new Map(stored.map((message) => [message.id, message]));
  return state.detachedMessages.value.map((message) => current.get(message.id) ?? message);
}

/** The open room's messages, oldest first. Records that say the same stay the same, so that only changed ones are drawn. */
export function readActiveMessages(state: ChatState, previous: DisplayMessage[] = []): DisplayMessage[] {
  const known = new Map(previous.map((message) => [message.id, message]));
  const messages = new Map<string, DisplayMessage>();
  for (const message of shownMessages(state)) {
    const earlier = known.get(message.id);
    if (!messages.has(message.id)) messages.set(message.id, earlier && isEqual(earlier, message) ? earlier : message);
  }
  const shown = [...messages.values()];
  return shown.length === previous.length && shown.every((message, i) => message === previous[i]) ? previous : shown;
}

export function expandMessageWindow(state: ChatState, count = WINDOW_STEP): void {
  state.messageWindowSize.value += count;
}

export function enterDetachedMode(state: ChatState, roomId: string, messages: DisplayMessage[]): void {
  if (roomId !== state.activeRoomId.value) return;
  state.detachedMessages.value = messages;
  state.isDetachedFromLatest.value = true;
}

export async function exitDetachedMode(state: ChatState, roomId: string): Promise<void> {
  state.isDetachedFromLatest.value = false;
  state.detachedMessages.value = [];
  await loadRoomMessages(state, roomId, { waitForSdk: true });
}
