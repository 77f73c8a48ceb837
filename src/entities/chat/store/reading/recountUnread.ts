/** Counts unread messages again soon after a change, in many rooms together. */
import type { Room } from "matrix-js-sdk";
import { sleep } from "#shared/lib/async/timeout";
import { newestTimeIn, type RawEvent } from "../clientRoom";
import { roomOf } from "../rooms/roomMirror";
import type { ChatState } from "../state";
import { fetchReceiptTime, storedReadMarker, receiptTimeOf } from "./readMarker";
import { countInClient, updateUnreadCount } from "./unreadCount";

/** In the open chat, a new message is usually read before it is counted. */
const READING_MS = 500;
const BATCH_MS = 100;
const BURST_MS = 1000;
const RETRY_MS = 3000;
const ROOMS_PER_STEP = 50;
/** On a poor connection the response may take a minute. Then the count goes on without it. */
const FETCH_TIMEOUT_MS = 2000;

/**
 * Stores the read marker and the unread count in one transaction, since new messages often arrive while the user reads. `readUntil` is
 * the new read marker; without it, the user's receipts are looked up.
 */
export async function recountUnread(state: ChatState, roomId: string, readUntil = 0): Promise<number | undefined> {
  if (!readUntil) await fetchReceiptTimes(state, [roomId], true);
  return await state.chatDbKitRef.value?.db.changeMessages(() => updateUnreadCount(state, roomId, readUntil));
}

/** Moves the read marker of a room that is opened up to the message that was read last on another device. */
export async function applyReceiptOfOtherDevice(state: ChatState, room: Room): Promise<void> {
  const { roomId } = room;
  await fetchReceiptTimes(state, [roomId], true);
  if (receiptTimeOf(state, room) > storedReadMarker(state, roomOf(state, roomId))) await recountUnread(state, roomId);
}

async function fetchReceiptTimes(state: ChatState, roomIds: string[], areOpened = false): Promise<void> {
  const rooms = roomIds.map((roomId) => state.service.getRoom(roomId)).filter((room) => room !== null);
  let isLate = false;
  const fetchTime = async (room: Room) => {
    if ((await fetchReceiptTime(state, room, areOpened)) && isLate) recountSoon(state, room.roomId); // the count went on without it
  };
  await Promise.race([Promise.all(rooms.map(fetchTime)), sleep(FETCH_TIMEOUT_MS)]);
  isLate = true;
}

/** Whether a push notification is so late that the sync has already skipped its event. The server's count then includes it. */
export async function wasSkippedBySync({ service }: ChatState, roomId: string, eventId: string): Promise<boolean> {
  if (!service.isUpToDate()) return false;
  const request: Promise<RawEvent | null> = service.fetchRoomEvent(roomId, eventId);
  const event = await Promise.race([request, sleep(FETCH_TIMEOUT_MS)]);
  return !!event && event.origin_server_ts! <= newestTimeIn(service.getRoom(roomId));
}

/** For a push notification that arrives before the sync has its event. */
export function addPushedEvent(state: ChatState, roomId: string, eventId: string): void {
  const { pushedEvents } = state.reading;
  pushedEvents.set(roomId, (pushedEvents.get(roomId) ?? new Set()).add(eventId));
  recountSoon(state, roomId);
}

const isBeingRead = (state: ChatState, roomId: string): boolean =>
  roomId === state.activeRoomId.value && globalThis.document?.visibilityState === "visible";

export function recountSoon(state: ChatState, roomId: string): void {
  if (isBeingRead(state, roomId))
    return state.timers.start(`unread in ${roomId}`, READING_MS, () => void recountRooms(state, [roomId]));
  state.reading.roomIdsToCount.add(roomId);
  recountWaitingSoon(state, BATCH_MS);
}

function recountWaitingSoon(state: ChatState, pause: number): void {
  const { timers, reading } = state;
  if (!reading.isCountingUnread.value && !timers.isRunning("unread"))
    timers.start("unread", pause, () => void recountWaiting(state));
}

async function recountWaiting(state: ChatState): Promise<void> {
  const { roomIdsToCount, isCountingUnread } = state.reading;
  const lastTime = (roomId: string) => roomOf(state, roomId)?.updatedAt ?? 0;
  const takeLatest = () => {
    const latestFirst = [...roomIdsToCount].sort((a, b) => lastTime(b) - lastTime(a));
    const some = latestFirst.slice(0, ROOMS_PER_STEP);
    for (const roomId of some) roomIdsToCount.delete(roomId);
    return some;
  };
  isCountingUnread.value = true;
  // single messages are counted at once; in a burst the pauses grow, so that not every message has its room counted
  for (let pause = BATCH_MS / 2; roomIdsToCount.size; pause = Math.min(2 * pause, BURST_MS)) {
    if (!(await recountRooms(state, takeLatest()))) break;
    if (roomIdsToCount.size < ROOMS_PER_STEP) await sleep(pause);
  }
  isCountingUnread.value = false;
  if (roomIdsToCount.size && !state.closeSignal.aborted) recountWaitingSoon(state, RETRY_MS); // the disk may have space again
}

/** Counts in one transaction, as one for each room would block the database for long. Returns false if that fails. */
async function recountRooms(state: ChatState, roomIds: string[]): Promise<boolean> {
  try {
    await fetchReceiptTimes(state, roomIds);
    const updateAll = () => Promise.all(roomIds.map((roomId) => updateUnreadCount(state, roomId)));
    await state.chatDbKitRef.value?.db.changeMessages(updateAll);
    return true;
  } catch (error) {
    if (state.closeSignal.aborted) return false;
    console.warn("[chat-store] unread messages not counted:", error);
    for (const roomId of roomIds) state.reading.roomIdsToCount.add(roomId);
    recountWaitingSoon(state, RETRY_MS);
    return false;
  }
}

/** Counts again in rooms where the client's count and the stored one differ. */
export function recountDiffering(state: ChatState, rooms: Room[] = state.service.getRooms()): void {
  for (const room of rooms) {
    const row = roomOf(state, room.roomId);
    if (!row || row.membership === "invite") continue;
    const { unread, older } = countInClient(state, room, storedReadMarker(state, row));
    const pushed = state.reading.pushedEvents.get(room.roomId)?.size ?? 0;
    if (row.unreadCount !== unread + older + pushed) recountSoon(state, room.roomId);
  }
}
