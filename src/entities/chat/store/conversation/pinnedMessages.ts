/** The pinned messages of the open room. */
import { localToMessages } from "#entities/chat/db/index";
import { isEncryptedPlaceholder } from "#entities/chat/messages/index";
import type { DisplayMessage } from "#entities/chat/types";
import { sleep } from "#shared/lib/async/timeout";
import { fetchMessage } from "../events/changedMessages";
import { clearedAtOf } from "./clearedHistory";
import { stateContent } from "../clientRoom";
import type { ChatState } from "../state";

/** A change that the server has not confirmed yet. */
export interface PinChange {
  roomId: string;
  eventId: string;
  isPinned: boolean;
}

const PINNED = "m.room.pinned_events";

const idsIn = (content?: Record<string, unknown> | null): string[] =>
  Array.isArray(content?.pinned) ? content.pinned.filter((id) => typeof id === "string") : [];

const idsOf = (messages: readonly DisplayMessage[]): string[] => messages.map(({ id }) => id);

function withChange(ids: string[], { eventId, isPinned }: PinChange): string[] {
  if (isPinned === ids.includes(eventId)) return ids;
  return isPinned ? [...ids, eventId] : ids.filter((id) => id !== eventId);
}

/** Each message may need a request. */
const MAX_SHOWN = 50;
/** Undecrypted messages are tried again after this time, and then ever more rarely: some can never be read here. */
const RETRY_MS = 5000;
/** How long the readable messages wait for the others. */
const GRACE_MS = 2000;

/** The bar above the chat goes on showing the same message if that is still pinned. */
function setPinnedMessages({ conversation }: ChatState, messages: DisplayMessage[]): void {
  const { pinnedMessages, pinnedMessageIndex } = conversation;
  const currentId = pinnedMessages.value[pinnedMessageIndex.value]?.id;
  const index = idsOf(messages).indexOf(currentId);
  pinnedMessages.value = messages;
  pinnedMessageIndex.value = index < 0 ? Math.min(pinnedMessageIndex.value, Math.max(0, messages.length - 1)) : index;
}

/**
 * Shows the newest of the pinned messages, with the changes that the server has not confirmed yet. The messages come from `known`,
 * from the database, and from the server if they were never loaded.
 */
async function showPinned(
  state: ChatState,
  roomId: string,
  pinnedIds: string[],
  known: readonly DisplayMessage[] = [],
  retryMs = RETRY_MS,
): Promise<void> {
  if (roomId !== state.activeRoomId.value) return;
  state.timers.clear("undecrypted pins"); // it would show an older list
  const { pinnedMessages, pinChanges, pinLoads } = state.conversation;
  const changes = [...pinChanges].filter((change) => change.roomId === roomId);
  const ids = changes.reduce(withChange, pinnedIds).slice(-MAX_SHOWN);
  const load = ++pinLoads.value;
  const isCurrent = () => roomId === state.activeRoomId.value && load === pinLoads.value;
  try {
    const rows = (await state.chatDbKitRef.value?.messages.getByEventIds(roomId, ids)) ?? [];
    const stored = localToMessages(rows, undefined, state.accountAddress.value);
    const byId = new Map([...known, ...stored].map((message) => [message.id, message]));
    const messages = ids.map((id) => byId.get(id) ?? pinnedMessages.value.find((shown) => shown.id === id));
    const show = () => {
      if (!isCurrent()) return;
      const clearedAt = clearedAtOf(state, roomId);
      const isReadable = (message?: DisplayMessage) =>
        !!message && !message.deleted && message.timestamp > clearedAt && !isEncryptedPlaceholder(message.content);
      setPinnedMessages(state, messages.filter(isReadable) as DisplayMessage[]);
    };
    const fetchMissing = async (id: string, i: number) => {
      if (!byId.has(id)) messages[i] = await fetchMessage(state, roomId, id).catch(() => messages[i]);
    };
    const fetching = Promise.all(ids.map(fetchMissing));
    await Promise.race([fetching, sleep(GRACE_MS)]);
    show();
    await fetching;
    show();
    if (!isCurrent() || !messages.some((message) => isEncryptedPlaceholder(message?.content))) return;
    const retry = () => showPinned(state, roomId, pinnedIds, pinnedMessages.value, 2 * retryMs);
    state.timers.start("undecrypted pins", retryMs, () => void retry());
  } catch (error) {
    console.warn("[chat-store] pinned messages not shown:", error);
  }
}

/** The ids that the client has received. */
const syncedPins = (state: ChatState, roomId: string): string[] => {
  const room = state.service.getRoom(roomId);
  return idsIn(room && stateContent(room, PINNED));
};

export const loadPinnedMessages = (state: ChatState, roomId: string): Promise<void> =>
  showPinned(state, roomId, syncedPins(state, roomId));

/** After an edit or a deletion: if the message is pinned, it is shown in two places. */
export async function updatePinned(state: ChatState, roomId: string, messageId: unknown): Promise<void> {
  const { pinnedMessages } = state.conversation;
  if (pinnedMessages.value.some(({ id }) => id === messageId)) await loadPinnedMessages(state, roomId);
}

/**
 * Shows the change at once. If the server refuses it, undoes it and returns false. The server stores the list as a whole, so each
 * change begins with its current list, and waits for the one before.
 */
async function changePinned(state: ChatState, eventId: string, isPinned: boolean): Promise<boolean> {
  const roomId = state.activeRoomId.value;
  const { service } = state;
  const { pinnedMessages, pinnedMessageIndex, pinChanges } = state.conversation;
  if (!roomId || !service.client || !service.getRoom(roomId)) return false;
  const change = { roomId, eventId, isPinned };
  let pinnedIds = syncedPins(state, roomId);
  const send = async () => {
    const content = await service.client!.getStateEvent(roomId, PINNED, "").catch((error: { httpStatus?: number }) => {
      if (error.httpStatus === 404) return {}; // nothing was ever pinned
      throw error;
    });
    pinnedIds = idsIn(content);
    const changedIds = withChange(pinnedIds, change);
    if (changedIds !== pinnedIds) await service.sendStateEvent(roomId, PINNED, { pinned: changedIds });
    pinnedIds = changedIds;
  };
  pinChanges.add(change);
  const shown = pinnedMessages.value;
  await showPinned(state, roomId, idsOf(shown), shown);
  if (isPinned) pinnedMessageIndex.value = Math.max(0, idsOf(pinnedMessages.value).indexOf(eventId));
  try {
    await service.runExclusive(`pins ${roomId}`, send);
    return true;
  } catch (error) {
    console.warn("[chat-store] pinned messages not changed:", error);
    pinnedIds = syncedPins(state, roomId); // with changes of other members since
    return false;
  } finally {
    pinChanges.delete(change);
    await showPinned(state, roomId, pinnedIds, pinnedMessages.value);
  }
}

/** Returns false if the server refuses. */
export const pinMessage = (state: ChatState, eventId: string): Promise<boolean> => changePinned(state, eventId, true);

/** Returns false if the server refuses. */
export const unpinMessage = (state: ChatState, eventId: string): Promise<boolean> =>
  changePinned(state, eventId, false);

export function cyclePinnedMessage(state: ChatState, step: number): void {
  const { pinnedMessages, pinnedMessageIndex } = state.conversation;
  const { length } = pinnedMessages.value;
  if (length) pinnedMessageIndex.value = (pinnedMessageIndex.value + step + length) % length;
}
