/** Older messages of a room: page by page from the home server into the database, where the views find them. */
import type { Room } from "matrix-js-sdk";
import { getMatrixClientService } from "#entities/chat/matrix/index";
import type { HistoryHole } from "#entities/chat/db/index";
import type { DisplayMessage } from "#entities/chat/types";
import { sleep } from "#shared/lib/timeout";
import { applyChange, changesAnotherMessage, readEdit } from "./changedMessages";
import type { RawEvent } from "./clientRoom";
import { isRedacted, readMessage, toIncoming } from "./eventMessage";
import { setMessages } from "./messagesInMemory";
import { compareWithClient, holesOf, noteTimelineReset, shownAfter } from "./missingHistory";
import { applyExistingReceipts } from "./peerReceipts";
import { loadPinnedMessages } from "./pinnedMessages";
import { redact, redactedIdOf } from "./redactions";
import { resolveQuotes, resolveReplyQuotes } from "./replyQuotes";
import type { ChatState } from "./state";

const PAGE = 50;
const SMALL_PAGE = 25;
const LARGE_PAGE = 100;
const FIRST_SCREEN = 20;
const PAGES_IN_BACKGROUND = 5;
const RETRY_MS = 3000;

/** One that cannot be read does not cost the others. */
async function tryToRead(state: ChatState, event: RawEvent, roomId: string): Promise<DisplayMessage | undefined> {
  try {
    const message = changesAnotherMessage(event) ? undefined : await readMessage(state, event, roomId);
    const { content, deleted, type, fileInfo } = message ?? {};
    return content || deleted || fileInfo || type === "system" ? message : undefined;
  } catch (error) {
    console.warn("[chat-store] event could not be read:", event.event_id, error);
    return undefined;
  }
}

/** `events`: the oldest first. `isAmidStored`: older messages are stored already, and may have been taken back since. */
async function storeHistory(
  state: ChatState,
  roomId: string,
  events: RawEvent[],
  isAmidStored: boolean,
): Promise<void> {
  const kit = state.chatDbKitRef.value;
  const read = await Promise.all(events.map((event) => tryToRead(state, event, roomId)));
  const messages = await resolveQuotes(
    state,
    read.filter((message) => message !== undefined),
  );
  if (!kit || kit !== state.chatDbKitRef.value) return;
  const byId = new Map(events.map((event) => [event.event_id, event]));
  await kit.eventWriter.writeMessages(messages.map((message) => toIncoming(message, byId.get(message.id)!)));
  setMessages(state, roomId, messages);
  for (const event of events) {
    if (kit !== state.chatDbKitRef.value) return;
    if (changesAnotherMessage(event)) await applyChange(state, event, roomId);
    const redactedId = isAmidStored && event.type === "m.room.redaction" && redactedIdOf(event);
    if (redactedId && !byId.has(redactedId)) await redact(state, roomId, redactedId);
  }
}

/** All between the hole's end and `oldest` is here now; nothing older exists when there is no further token. */
const withoutLoaded = (holes: HistoryHole[], loaded: HistoryHole, oldest: number, token?: string): HistoryHole[] =>
  holes.flatMap((hole) => {
    if (hole.before > loaded.before || (token && hole.before <= oldest)) return [hole];
    return token && hole.after <= oldest ? [{ ...hole, before: oldest, token }] : [];
  });

const isRefused = (error: unknown) => [400, 404].includes((error as { httpStatus?: number } | null)?.httpStatus ?? 0);

/** Gives whether there was anything left to load. */
async function loadPage(state: ChatState, roomId: string, limit: number): Promise<boolean> {
  const kit = state.chatDbKitRef.value;
  const [hole] = kit ? await holesOf(kit, roomId) : [];
  if (!kit || !hole) return false;
  try {
    const page = await getMatrixClientService().fetchHistory(roomId, hole.token, limit);
    const events = page.events.reverse();
    await storeHistory(state, roomId, events, hole.after > 0);
    if (kit !== state.chatDbKitRef.value) return false;
    const oldest = Math.min(Infinity, ...events.map((event) => event.origin_server_ts));
    await kit.historyHoles.change(roomId, (holes = [hole]) => withoutLoaded(holes, hole, oldest, page.end));
    return true;
  } catch (error) {
    if (!hole.token || !isRefused(error)) throw error;
    // the server no longer knows the place: from the newest event once more
    await kit.historyHoles.change(roomId, (holes = []) =>
      holes.map((other) => (other.token === hole.token ? { after: hole.after, before: Infinity } : other)),
    );
    return loadPage(state, roomId, limit);
  }
}

/** Pages of a room are loaded one after the other, whoever asks for them. */
async function loadOlder(state: ChatState, roomId: string, limit: number): Promise<boolean> {
  const running = state.historyLoads.get(roomId) ?? Promise.resolve();
  const load = running.catch(() => {}).then(() => loadPage(state, roomId, limit));
  state.historyLoads.set(roomId, load);
  try {
    return await load;
  } finally {
    if (state.historyLoads.get(roomId) === load) state.historyLoads.delete(roomId);
  }
}

/** A hole amid the stored messages, or too few of them for a screen. */
async function isIncomplete(state: ChatState, roomId: string): Promise<boolean> {
  const kit = state.chatDbKitRef.value;
  const [hole] = kit ? await holesOf(kit, roomId) : [];
  if (!kit || !hole) return false;
  if (hole.after || !hole.token) return true;
  return (
    (await kit.messages.getMessages(roomId, FIRST_SCREEN, undefined, await shownAfter(kit, roomId))).length <
    FIRST_SCREEN
  );
}

/** A room just joined or made may not have reached the client yet. */
async function findRoom(roomId: string, wait: boolean): Promise<Room | null> {
  for (let tries = wait ? 5 : 0; tries && !getMatrixClientService().getRoom(roomId); tries--) await sleep(600);
  return getMatrixClientService().getRoom(roomId);
}

/**
 * Makes the room's recent history whole: everything missed in the open room, a few pages in others. False when that is not
 * possible yet; throws when the server cannot be asked.
 */
export async function fetchRecentMessages(
  state: ChatState,
  roomId: string,
  { waitForSdk = false } = {},
): Promise<boolean> {
  const kit = state.chatDbKitRef.value;
  const wasOpen = roomId === state.activeRoomId.value;
  const isWanted = () => kit === state.chatDbKitRef.value && (!wasOpen || roomId === state.activeRoomId.value);
  const room = await findRoom(roomId, waitForSdk);
  if (!room) return false;
  const isCompared = await compareWithClient(state, room);
  for (let pages = 0; wasOpen || pages < PAGES_IN_BACKGROUND; pages++) {
    if (!isWanted() || !(await isIncomplete(state, roomId))) break;
    await loadOlder(state, roomId, PAGE);
  }
  if (!isWanted()) return true;
  await applyExistingReceipts(state, room);
  await resolveReplyQuotes(state, roomId);
  if (wasOpen) await loadPinnedMessages(state, roomId);
  return isCompared;
}

/** The same for views, which show what is stored meanwhile. In the open room it is tried until it succeeds. */
export async function loadRoomMessages(
  state: ChatState,
  roomId: string,
  options?: { waitForSdk?: boolean },
): Promise<void> {
  const isOpen = () => roomId === state.activeRoomId.value;
  const kit = state.chatDbKitRef.value;
  if (isOpen()) state.timers.clear("history of the open room");
  try {
    if (await fetchRecentMessages(state, roomId, options)) return;
  } catch (error) {
    console.warn("[chat-store] history not loaded:", roomId, error);
  }
  if (!isOpen() || kit !== state.chatDbKitRef.value) return;
  state.timers.start("history of the open room", RETRY_MS, () => isOpen() && void loadRoomMessages(state, roomId));
}

/** For the open room: a new client, or one that has only now come to know the room, may have passed over events. */
export function completeOpenRoom(state: ChatState): void {
  const room = getMatrixClientService().getRoom(state.activeRoomId.value ?? "");
  if (room && !state.comparedRooms.value.has(room)) void loadRoomMessages(state, room.roomId);
}

/** The sync left a hole before the room's newest events. In the open room it is filled at once, else when it is opened. */
export async function handleTimelineReset(state: ChatState, room: Room): Promise<void> {
  await noteTimelineReset(state, room);
  if (room.roomId === state.activeRoomId.value) await loadRoomMessages(state, room.roomId);
}

/** A page of older messages. False only at the room's beginning: a page that could not be had may come later. */
export async function loadMoreMessages(state: ChatState, roomId: string, limit = PAGE): Promise<boolean> {
  try {
    const isLoaded = await loadOlder(state, roomId, limit);
    if (isLoaded) await resolveReplyQuotes(state, roomId);
    return isLoaded;
  } catch (error) {
    console.warn("[chat-store] older messages not loaded:", roomId, error);
    return true;
  }
}

/** Loads ahead of the reader. Gives whether older messages can still be shown. */
export async function prefetchNextBatch(state: ChatState, roomId: string): Promise<boolean> {
  if (roomId !== state.activeRoomId.value) return false;
  if (state.historyLoads.has(roomId) || (await loadMoreMessages(state, roomId, SMALL_PAGE))) return true;
  const kit = state.chatDbKitRef.value;
  const oldestShown = state.storedMessages.value[0]?.timestamp;
  if (!kit || !oldestShown) return false;
  return (await kit.messages.getMessages(roomId, 1, oldestShown, await shownAfter(kit, roomId))).length > 0;
}

/** Loads the whole history, for views that search it. */
export async function loadAllMessages(state: ChatState, roomId: string): Promise<void> {
  try {
    while (await loadOlder(state, roomId, LARGE_PAGE));
  } catch (error) {
    console.error("[chat-store] loadAllMessages error:", error);
  }
}

/**
 * A message that only the server has, with what was said around it. Not stored: between these and the stored messages others
 * are missing. Empty when the server does not know it.
 */
export async function fetchMessagesAround(
  state: ChatState,
  roomId: string,
  eventId: string,
): Promise<DisplayMessage[]> {
  const events = (await getMatrixClientService().fetchEventContext(roomId, eventId)).map(
    ({ event }): RawEvent => event,
  );
  const messages = events.map(async (event) => {
    const message = await tryToRead(state, event, roomId);
    const edit: RawEvent | undefined = event.unsigned?.["m.relations"]?.["m.replace"];
    if (!message || !edit?.content || edit.sender !== event.sender || isRedacted(event)) return message;
    return { ...message, content: await readEdit(state, edit, roomId), edited: true };
  });
  const read = (await Promise.all(messages)).filter((message) => message !== undefined);
  return resolveQuotes(state, read);
}

/** For the user who asks to try one message again. */
export async function retryMessageDecryption(state: ChatState, eventId: string): Promise<boolean> {
  try {
    return (await state.chatDbKitRef.value?.decryptionWorker.decryptMessageNow(eventId)) ?? false;
  } catch {
    return false;
  }
}
