/** When older messages of a room are loaded, and how many. */
import type { Room } from "matrix-js-sdk";
import type { DisplayMessage } from "#entities/chat/types";
import { sleep } from "#shared/lib/timeout";
import { withLatestEdit } from "../events/changedMessages";
import { clearedAtOf } from "./clearedHistory";
import type { RawEvent } from "../clientRoom";
import { loadOlder, tryToRead } from "./olderPages";
import { compareWithClient, holesOf, noteTimelineReset, shownAfter } from "./findHoles";
import { applyExistingReceipts } from "../reading/peerReceipts";
import { loadPinnedMessages } from "./pinnedMessages";
import { resolveQuotes, resolveReplyQuotes } from "../events/replyQuotes";
import type { ChatState } from "../state";

const PAGE = 50;
const SMALL_PAGE = 25;
const LARGE_PAGE = 100;
const FIRST_SCREEN = 20;
const PAGES_IN_BACKGROUND = 5;
const RETRY_MS = 3000;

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
async function findRoom(state: ChatState, roomId: string, wait: boolean): Promise<Room | null> {
  for (let tries = wait ? 5 : 0; tries && !state.service.getRoom(roomId); tries--) await sleep(600);
  return state.service.getRoom(roomId);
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
  const wasOpen = roomId === state.activeRoomId.value;
  const isWanted = () => !wasOpen || roomId === state.activeRoomId.value;
  const room = await findRoom(state, roomId, waitForSdk);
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
  if (isOpen()) state.timers.clear("history of the open room");
  try {
    if (await fetchRecentMessages(state, roomId, options)) return;
  } catch (error) {
    console.warn("[chat-store] history not loaded:", roomId, error);
  }
  if (!isOpen()) return;
  state.timers.start("history of the open room", RETRY_MS, () => isOpen() && void loadRoomMessages(state, roomId));
}

/** For the open room: a new client, or one that has only now come to know the room, may have passed over events. */
export function completeOpenRoom(state: ChatState): void {
  const room = state.service.getRoom(state.activeRoomId.value ?? "");
  if (room && !state.comparedRooms.value.has(room)) void loadRoomMessages(state, room.roomId);
}

/** The sync left a hole before the room's newest events. In the open room it is filled at once, else when it is opened. */
export async function handleTimelineReset(state: ChatState, room: Room): Promise<void> {
  await noteTimelineReset(state, room).catch((error: unknown) =>
    console.warn("[chat-store] gap not noted:", room.roomId, error),
  );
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
  const events = await state.service.fetchEventContext(roomId, eventId);
  const shown = events.filter((event) => event.getTs() > clearedAtOf(state, roomId));
  const messages = shown.map(async ({ event }: { event: RawEvent }) => {
    return await withLatestEdit(state, event, await tryToRead(state, event, roomId));
  });
  const read = (await Promise.all(messages)).filter((message) => message !== undefined);
  return resolveQuotes(state, read);
}
