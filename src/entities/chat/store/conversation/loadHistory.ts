/** When older messages of a room are loaded, and how many. */
import type { Room } from "matrix-js-sdk";
import { yieldToEventLoop } from "#shared/lib/async/eventLoop";
import { sleep } from "#shared/lib/async/timeout";
import { prefetchPages, loadAround, loadOlder } from "./historyPages";
import { createdAt } from "../clientRoom";
import { checkForGaps, recheckRoom, gapsOf, shownAfter } from "./findGaps";
import { applyExistingReceipts } from "../reading/peerReceipts";
import { findFirstUnread } from "../reading/unreadMessages";
import { loadPinnedMessages } from "./pinnedMessages";
import { countSoon, noteReadElsewhere } from "../reading/countingTurns";
import { forgetPushed } from "../reading/pushedAhead";
import { readHereUntil } from "../reading/readUntil";
import { serverCountOf } from "../reading/unreadCount";
import { roomOf } from "../rooms/roomMirror";
import type { ChatState } from "../state";

const PAGE = 50;
const LARGE_PAGE = 100;
const LARGEST_PAGE = 800;
const MAX_CONCURRENT = 250;
const FIRST_SCREEN = 20;
const PAGES_IN_BACKGROUND = 5;
const RETRY_MS = 3000;

/** Something was missed since the stored messages, or there are too few of them for a screen. */
async function isIncomplete(state: ChatState, roomId: string): Promise<boolean> {
  const kit = state.chatDbKitRef.value;
  const [gap] = kit ? await gapsOf(kit, roomId) : [];
  if (!kit || !gap) return false;
  const readUntil = readHereUntil(state, roomOf(state, roomId)) || Infinity;
  if ((gap.after && !gap.next) || !gap.token || gap.before > readUntil) return true;
  return (
    (await kit.messages.getMessages(roomId, FIRST_SCREEN, undefined, await shownAfter(kit, roomId))).length <
    FIRST_SCREEN
  );
}

/** Nothing was missed, as far as the client knows. */
export async function isUpToDate(state: ChatState, roomId: string): Promise<boolean> {
  const room = state.service.getRoom(roomId);
  await (room && state.conversation.checkedRooms.get(room)?.catch(() => {})); // before, no gap is noted
  return !!room && state.conversation.checkedRooms.has(room) && !(await isIncomplete(state, roomId));
}

/** Of the open room, what was unread when it was opened, or has been missed since. */
function unreadIn(state: ChatState, room: Room): number {
  const opened = state.conversation.preOpenUnread.value;
  if (opened?.roomId === room.roomId) return Math.max(opened.count, serverCountOf(room));
  return roomOf(state, room.roomId)?.unreadCount ?? 0;
}

/**
 * A reader waits for the place where the unread messages begin, with a screen full of them: it comes first where one page
 * does not reach it.
 */
async function loadFirstUnread(state: ChatState, room: Room): Promise<boolean> {
  const { roomId } = room;
  if (unreadIn(state, room)) await noteReadElsewhere(state, room);
  const isThere = async () => {
    const first = await findFirstUnread(state, roomId);
    return !!first && (first.count !== undefined || first.shown >= FIRST_SCREEN);
  };
  const read = room.getReadReceiptForUserId(state.service.getUserId() ?? "", true)?.eventId;
  if (await isThere()) return true;
  return (
    !!read &&
    unreadIn(state, room) > MAX_CONCURRENT - FIRST_SCREEN &&
    (await loadAround(state, roomId, read)) &&
    (await isThere())
  );
}

/** A room just joined or made may not have reached the client yet; without its state its history would be misread. */
async function findRoom(state: ChatState, roomId: string, wait: boolean): Promise<Room | undefined> {
  const find = () => {
    const room = state.service.getRoom(roomId);
    return room && createdAt(room) ? room : undefined;
  };
  for (let tries = wait ? 5 : 0; tries && !find(); tries--) await sleep(600);
  return find();
}

/**
 * Makes the room's recent history whole: everything missed in the open room, a few pages in others. False when that is not
 * possible yet; throws when the server cannot be asked.
 */
export async function fetchRecentMessages(
  state: ChatState,
  roomId: string,
  { waitForSdk = false, onFirstUnread = () => {} } = {},
): Promise<boolean> {
  const wasOpen = roomId === state.activeRoomId.value;
  const isWanted = () => !wasOpen || roomId === state.activeRoomId.value;
  const room = await findRoom(state, roomId, waitForSdk);
  if (!room) return false;
  const isCompared = await checkForGaps(state, room);
  if (await loadFirstUnread(state, room)) onFirstUnread();
  const size = wasOpen ? Math.min(Math.max(PAGE, unreadIn(state, room) + FIRST_SCREEN), MAX_CONCURRENT) : PAGE;
  const lacksMessages = async () => isWanted() && (await isIncomplete(state, roomId));
  for (let pages = 0; wasOpen || pages < PAGES_IN_BACKGROUND; pages++)
    if (!(await loadOlder(state, roomId, size, Infinity, lacksMessages))) break;
  onFirstUnread(); // if there is one, it is stored now
  countSoon(state, roomId); // of what was missed in a muted room, the server has not counted anything
  if (!isWanted()) return true;
  await applyExistingReceipts(state, room);
  if (wasOpen) await loadPinnedMessages(state, roomId);
  return isCompared;
}

/** The same for views, which show what is stored meanwhile. In the open room it is tried until it succeeds. */
export async function loadRoomMessages(
  state: ChatState,
  roomId: string,
  options?: { waitForSdk?: boolean; onFirstUnread?(): void },
): Promise<void> {
  if (roomId === state.activeRoomId.value) state.timers.clear("history of the open room");
  const { historyRefusedSince } = state.conversation;
  const startedAt = Date.now();
  try {
    const isWhole = await fetchRecentMessages(state, roomId, options);
    historyRefusedSince.delete(roomId);
    if (isWhole) return;
  } catch (error) {
    console.warn("[chat-store] history not loaded:", roomId, error);
    if (!state.service.isUpToDate()) historyRefusedSince.delete(roomId);
    else if (!historyRefusedSince.has(roomId)) historyRefusedSince.set(roomId, startedAt);
  }
  loadSoon(state, roomId);
}

function loadSoon(state: ChatState, roomId: string): void {
  const isOpen = () => roomId === state.activeRoomId.value;
  if (!isOpen()) return;
  state.timers.start("history of the open room", RETRY_MS, () => isOpen() && void loadRoomMessages(state, roomId));
}

/** Something that arrived in the room was not stored: the client still has it, and is compared once more. */
export function reloadUnstored(state: ChatState, roomId: string): void {
  recheckRoom(state, roomId);
  loadSoon(state, roomId);
}

/** For the open room: a new client, or one that has only now come to know the room, may have passed over events. */
export function checkOpenRoom(state: ChatState): void {
  const room = state.service.getRoom(state.activeRoomId.value ?? "");
  if (room && !state.conversation.checkedRooms.has(room)) void loadRoomMessages(state, room.roomId);
}

/** The sync passed over events before those that it brings now. They are loaded at once in the open room, else later. */
export async function handleTimelineReset(state: ChatState, room: Room): Promise<void> {
  forgetPushed(state, room.roomId);
  recheckRoom(state, room.roomId);
  await yieldToEventLoop(); // the new events are added meanwhile
  if (room.roomId === state.activeRoomId.value) await loadRoomMessages(state, room.roomId);
}

/**
 * Loads the whole history, for views that search it. Throws when the server cannot be asked. The first pages come soon, and the
 * later ones are large: much is done once for each page, however little it brings.
 */
export async function loadAllMessages(state: ChatState, roomId: string, signal: AbortSignal): Promise<void> {
  const isWanted = async () => !signal.aborted;
  const fetchPage = prefetchPages(state);
  for (let size = LARGE_PAGE; await loadOlder(state, roomId, size, Infinity, isWanted, fetchPage);)
    size = Math.min(2 * size, LARGEST_PAGE);
}
