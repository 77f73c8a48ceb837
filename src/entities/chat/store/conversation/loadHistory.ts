/**
 * Decides when a room's history is loaded from the server, and how much of it. In the open room, new and unread messages
 * are loaded at once, and enough to fill the screen. For other rooms, a few pages are loaded, for example when the room list
 * shows them. Older messages are loaded when the user scrolls to them (`timeline.ts`) or searches the room.
 */
import type { Room } from "matrix-js-sdk";
import { yieldToEventLoop } from "#shared/lib/async/eventLoop";
import { sleep } from "#shared/lib/async/timeout";
import { prefetchPages, loadAround, loadOlder } from "./historyPages";
import { createdAt } from "../clientRoom";
import { checkForGaps } from "./findGaps";
import { applyExistingReceipts } from "../reading/receivedReceipts";
import { findFirstUnread } from "../reading/unreadMessages";
import { loadPinnedMessages } from "./pinnedMessages";
import { recountSoon, applyReceiptOfOtherDevice } from "../reading/recountUnread";
import { removePushedEvents } from "../reading/pushedEvents";
import { storedReadMarker } from "../reading/readMarker";
import { serverCountOf } from "../reading/unreadCount";
import { roomOf } from "../rooms/roomMirror";
import type { ChatState } from "../state";

const PAGE = 50;
/** The first page of the open room has all unread messages, up to this many. */
const MAX_FIRST_PAGE = 250;
const MIN_SEARCH_PAGE = 100;
const MAX_SEARCH_PAGE = 800;
/** Enough messages to fill a small screen. */
const FIRST_SCREEN = 20;
const MAX_BACKGROUND_PAGES = 5;
const RETRY_MS = 3000;
const LOST_AFTER_MS = 30_000;

/** Whether messages are missing that the user expects to see first: new ones, unread ones, or enough to fill the screen. */
async function needsMessages(state: ChatState, roomId: string): Promise<boolean> {
  const kit = state.chatDbKitRef.value;
  const gap = await kit?.history.gapBefore(roomId);
  if (!kit || !gap) return false;
  const readUntil = storedReadMarker(state, roomOf(state, roomId)) || Infinity;
  const isFromAbsence = gap.after && !gap.next; // `next` is set where the user has jumped to an old message
  if (isFromAbsence || !gap.token || gap.before > readUntil) return true;
  const { after } = await kit.history.rangeAround(roomId);
  return (await kit.messages.getMessages(roomId, FIRST_SCREEN, undefined, after)).length < FIRST_SCREEN;
}

/** Whether the room was checked for gaps, and needs no messages from the server. */
export async function isUpToDate(state: ChatState, roomId: string): Promise<boolean> {
  const isChecked = await state.chatDbKitRef.value?.history.wasCompared(roomId);
  return !!isChecked && !!state.service.getRoom(roomId) && !(await needsMessages(state, roomId));
}

/** The open room's stored count falls while the user reads: its count at the opening is used, or the server's if higher. */
function unreadCountOf(state: ChatState, room: Room): number {
  const opened = state.conversation.preOpenUnread.value;
  if (opened?.roomId === room.roomId) return Math.max(opened.count, serverCountOf(room));
  return roomOf(state, room.roomId)?.unreadCount ?? 0;
}

/**
 * The list opens at the first unread message. If there are too many for one page, the messages around the read marker are
 * loaded first. Returns whether the first unread message is stored, with enough after it to fill the screen.
 */
async function loadFirstUnread(state: ChatState, room: Room): Promise<boolean> {
  const { roomId } = room;
  if (unreadCountOf(state, room)) await applyReceiptOfOtherDevice(state, room);
  const isStored = async () => {
    const first = await findFirstUnread(state, roomId);
    return !!first && (first.count !== undefined || first.shown >= FIRST_SCREEN);
  };
  const lastReadId = room.getReadReceiptForUserId(state.service.getUserId() ?? "", true)?.eventId;
  if (await isStored()) return true;
  const fitsOnePage = unreadCountOf(state, room) <= MAX_FIRST_PAGE - FIRST_SCREEN;
  return !!lastReadId && !fitsOnePage && (await loadAround(state, roomId, lastReadId)) && (await isStored());
}

/** The client may not know a new room yet, or not its state, without which its events would be misread. */
async function findRoom(state: ChatState, roomId: string, wait: boolean): Promise<Room | undefined> {
  const find = () => {
    const room = state.service.getRoom(roomId);
    return room && createdAt(room) ? room : undefined;
  };
  for (let tries = wait ? 5 : 0; tries && !find(); tries--) await sleep(600);
  return find();
}

/**
 * Loads missing messages as long as `needsMessages` is true, but only a few pages for a room that is not open. Returns
 * false if the room could not be checked for gaps yet, and throws if the server can't be reached.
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
  const isChecked = await checkForGaps(state, room);
  if (await loadFirstUnread(state, room)) onFirstUnread();
  const firstPage = Math.min(Math.max(PAGE, unreadCountOf(state, room) + FIRST_SCREEN), MAX_FIRST_PAGE);
  const size = wasOpen ? firstPage : PAGE;
  const isNeeded = async () => isWanted() && (await needsMessages(state, roomId));
  for (let pages = 0; wasOpen || pages < MAX_BACKGROUND_PAGES; pages++)
    if (!(await loadOlder(state, roomId, size, Infinity, isNeeded))) break;
  onFirstUnread(); // the first unread message, if any, is stored now
  recountSoon(state, roomId); // the server counts no unread messages in muted rooms
  if (!isWanted()) return true;
  await applyExistingReceipts(state, room);
  if (wasOpen) await loadPinnedMessages(state, roomId);
  return isChecked;
}

/** `fetchRecentMessages` for views: never throws, and retries as long as the room is open. */
export async function loadRoomMessages(
  state: ChatState,
  roomId: string,
  options?: { waitForSdk?: boolean; onFirstUnread?(): void },
): Promise<void> {
  if (roomId === state.activeRoomId.value) state.timers.clear("history of the open room");
  const { historyRefusedSince, lostHistoryRoomId } = state.conversation;
  const startedAt = Date.now();
  try {
    const isComplete = await fetchRecentMessages(state, roomId, options);
    historyRefusedSince.delete(roomId);
    lostHistoryRoomId.value = "";
    if (isComplete) return;
  } catch (error) {
    console.warn("[chat-store] history not loaded:", roomId, error);
    if (!state.service.isUpToDate()) historyRefusedSince.delete(roomId);
    else if (!historyRefusedSince.has(roomId)) historyRefusedSince.set(roomId, startedAt);
    const isLost = startedAt - (historyRefusedSince.get(roomId) ?? Infinity) > LOST_AFTER_MS;
    lostHistoryRoomId.value = isLost ? roomId : "";
  }
  retrySoon(state, roomId);
}

function retrySoon(state: ChatState, roomId: string): void {
  const isOpen = () => roomId === state.activeRoomId.value;
  if (!isOpen()) return;
  state.timers.start("history of the open room", RETRY_MS, () => isOpen() && void loadRoomMessages(state, roomId));
}

/** An event could not be stored. The client still holds it, so the next check for gaps finds it. */
export function reloadUnstored(state: ChatState, roomId: string): void {
  state.chatDbKitRef.value?.history.compareAgain(roomId);
  retrySoon(state, roomId);
}

/** Loads the open room's messages if it was not checked for gaps yet, as after the start of a new client. */
export function checkOpenRoom(state: ChatState): void {
  const roomId = state.activeRoomId.value ?? "";
  const isChecked = state.chatDbKitRef.value?.history.isCompared(roomId);
  if (!isChecked && state.service.getRoom(roomId)) void loadRoomMessages(state, roomId);
}

/** The sync has skipped events of the room. They are loaded at once if it is open, else later. */
export async function handleTimelineReset(state: ChatState, room: Room): Promise<void> {
  removePushedEvents(state, room.roomId);
  state.chatDbKitRef.value?.history.compareAgain(room.roomId);
  await yieldToEventLoop(); // until the client has added the new events
  if (room.roomId === state.activeRoomId.value) await loadRoomMessages(state, room.roomId);
}

/**
 * Loads the whole history, for views that search it. Throws if the server can't be reached. Pages start small, so that the first
 * results come soon, and grow: each takes some time however few messages it has.
 */
export async function loadAllMessages(state: ChatState, roomId: string, signal: AbortSignal): Promise<void> {
  const isWanted = async () => !signal.aborted;
  const fetchPage = prefetchPages(state);
  for (let size = MIN_SEARCH_PAGE; await loadOlder(state, roomId, size, Infinity, isWanted, fetchPage);)
    size = Math.min(2 * size, MAX_SEARCH_PAGE);
}
