/** The pinned messages of the open room. */
import { localToMessages } from "#entities/chat/db/index";
import { isEncryptedPlaceholder } from "#entities/chat/messages/index";
import type { DisplayMessage } from "#entities/chat/types";
import { sleep } from "#shared/lib/async/timeout";
import { fetchMessage } from "../events/changedMessages";
import { clearedAtOf } from "./clearedHistory";
import { stateContent } from "../clientRoom";
import type { ChatState } from "../state";

/** What the server has yet to take. */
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

/** Each may have to be asked for. */
const MAX_SHOWN = 50;
/** The keys of some may come later. Those that never can be read here are tried ever more rarely. */
const TRY_AGAIN_MS = 5000;
/** So long the others wait for one that can't be read now. */
const PATIENCE_MS = 2000;

/**
 * Shows the newest of these messages in the order given, with the changes that the server has yet to take: from the database,
 * from those at hand, and from the server where a message was never loaded.
 */
async function showPinned(
  state: ChatState,
  roomId: string,
  pinned: string[],
  atHand: readonly DisplayMessage[] = [],
  pauseMs = TRY_AGAIN_MS,
): Promise<void> {
  if (roomId !== state.activeRoomId.value) return;
  state.timers.clear("unread pins"); // the list that it knows may have changed
  const { pinnedMessages, pinnedMessageIndex, pinChanges, pinReadings } = state.conversation;
  const changes = [...pinChanges].filter((change) => change.roomId === roomId);
  const ids = changes.reduce(withChange, pinned).slice(-MAX_SHOWN);
  const turn = ++pinReadings.value;
  try {
    const rows = (await state.chatDbKitRef.value?.messages.getByEventIds(roomId, ids)) ?? [];
    const stored = localToMessages(rows, undefined, state.accountAddress.value);
    const known = new Map([...atHand, ...stored].map((message) => [message.id, message]));
    const messages = ids.map((id) => known.get(id) ?? pinnedMessages.value.find((shown) => shown.id === id));
    const show = () => {
      if (roomId !== state.activeRoomId.value || turn < pinReadings.value) return;
      const clearedAt = clearedAtOf(state, roomId);
      const isShown = (message?: DisplayMessage) =>
        !!message && !message.deleted && message.timestamp > clearedAt && !isEncryptedPlaceholder(message.content);
      const current = pinnedMessages.value[pinnedMessageIndex.value]?.id;
      pinnedMessages.value = messages.filter(isShown) as DisplayMessage[];
      const place = idsOf(pinnedMessages.value).indexOf(current);
      const last = Math.max(0, pinnedMessages.value.length - 1);
      pinnedMessageIndex.value = place < 0 ? Math.min(pinnedMessageIndex.value, last) : place;
    };
    const read = async (id: string, i: number) => {
      messages[i] = await fetchMessage(state, roomId, id).catch(() => messages[i]);
    };
    const reading = Promise.all(ids.map((id, i) => !known.has(id) && read(id, i)));
    await Promise.race([reading, sleep(PATIENCE_MS)]);
    show();
    await reading;
    show();
    if (turn < pinReadings.value || !messages.some((message) => isEncryptedPlaceholder(message?.content))) return;
    const tryAgain = () => showPinned(state, roomId, pinned, pinnedMessages.value, 2 * pauseMs);
    state.timers.start("unread pins", pauseMs, () => void tryAgain());
  } catch (error) {
    console.warn("[chat-store] pinned messages not shown:", error);
  }
}

/** As the client knows them. */
const knownPins = (state: ChatState, roomId: string): string[] => {
  const room = state.service.getRoom(roomId);
  return idsIn(room && stateContent(room, PINNED));
};

export const loadPinnedMessages = (state: ChatState, roomId: string): Promise<void> =>
  showPinned(state, roomId, knownPins(state, roomId));

/** A message was edited or deleted, here or elsewhere; pinned, it is shown in two places. */
export async function updatePinned(state: ChatState, roomId: string, messageId: unknown): Promise<void> {
  const { pinnedMessages } = state.conversation;
  if (pinnedMessages.value.some(({ id }) => id === messageId)) await loadPinnedMessages(state, roomId);
}

/**
 * Shows the change at once, and takes it back when the server refuses: then it is false. The list is changed as the server
 * has it now: one that this device remembers may be outdated, and is written as a whole. For the same reason one change
 * waits for the other.
 */
async function changePinned(state: ChatState, eventId: string, isPinned: boolean): Promise<boolean> {
  const roomId = state.activeRoomId.value;
  const { service } = state;
  const { pinnedMessages, pinnedMessageIndex, pinChanges } = state.conversation;
  if (!roomId || !service.client || !service.getRoom(roomId)) return false;
  const change = { roomId, eventId, isPinned };
  let pinned = knownPins(state, roomId);
  const send = async () => {
    const content = await service.client!.getStateEvent(roomId, PINNED, "").catch((error: { httpStatus?: number }) => {
      if (error.httpStatus === 404) return {}; // nothing was ever pinned
      throw error;
    });
    pinned = idsIn(content);
    const changed = withChange(pinned, change);
    if (changed !== pinned) await service.sendStateEvent(roomId, PINNED, { pinned: changed });
    pinned = changed;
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
    pinned = knownPins(state, roomId); // with what others have changed meanwhile
    return false;
  } finally {
    pinChanges.delete(change);
    await showPinned(state, roomId, pinned, pinnedMessages.value);
  }
}

/** False when the server refused. */
export const pinMessage = (state: ChatState, eventId: string): Promise<boolean> => changePinned(state, eventId, true);

/** False when the server refused. */
export const unpinMessage = (state: ChatState, eventId: string): Promise<boolean> =>
  changePinned(state, eventId, false);

export function cyclePinnedMessage(state: ChatState, step: number): void {
  const { pinnedMessages, pinnedMessageIndex } = state.conversation;
  const { length } = pinnedMessages.value;
  if (length) pinnedMessageIndex.value = (pinnedMessageIndex.value + step + length) % length;
}
