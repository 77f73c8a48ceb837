/** When the unread messages of a room are counted: soon after a change, many rooms together. */
import type { Room } from "matrix-js-sdk";
import { sleep } from "#shared/lib/async/timeout";
import { newestTimeIn, type RawEvent } from "../clientRoom";
import { roomOf } from "../rooms/roomMirror";
import type { ChatState } from "../state";
import { findReceiptTime, readHereUntil, receiptTimeOf } from "./readUntil";
import { count, countInClient } from "./unreadCount";

/** A message in the open conversation is mostly read before this is over. */
const READING_MS = 500;
const COLLECT_MS = 100;
const BURST_MS = 1000;
const AGAIN_MS = 3000;
const ROOMS_PER_STEP = 50;
/** On a poor line the server's answer may take a minute: what is new is counted before. */
const ASKING_MS = 2000;

/**
 * Notes up to when everything is read, and what is left. In one step: reading and new messages often meet. `readUntil`: what was
 * read here is noted at once.
 */
export async function recountUnread(state: ChatState, roomId: string, readUntil = 0): Promise<number | undefined> {
  if (!readUntil) await findReceiptTimes(state, [roomId], true);
  return await state.chatDbKitRef.value?.db.changeMessages(() => count(state, roomId, readUntil));
}

/** For a room that is opened: up to where it was read on another device. */
export async function noteReadElsewhere(state: ChatState, room: Room): Promise<void> {
  const { roomId } = room;
  await findReceiptTimes(state, [roomId], true);
  if (receiptTimeOf(state, room) > readHereUntil(state, roomOf(state, roomId))) await recountUnread(state, roomId);
}

async function findReceiptTimes(state: ChatState, roomIds: string[], areOpened = false): Promise<void> {
  const rooms = roomIds.map((roomId) => state.service.getRoom(roomId)).filter((room) => room !== null);
  let isLate = false;
  const find = async (room: Room) => {
    if ((await findReceiptTime(state, room, areOpened)) && isLate) countSoon(state, room.roomId); // the count has gone on
  };
  await Promise.race([Promise.all(rooms.map(find)), sleep(ASKING_MS)]);
  isLate = true;
}

/** Whether a push comes so late that the sync has passed over its event: the server's count has it, and newer ones are shown. */
export async function isPassedOver({ service }: ChatState, roomId: string, eventId: string): Promise<boolean> {
  if (!service.isUpToDate()) return false;
  const asking: Promise<RawEvent | null> = service.fetchRoomEvent(roomId, eventId);
  const event = await Promise.race([asking, sleep(ASKING_MS)]);
  return !!event && event.origin_server_ts! <= newestTimeIn(service.getRoom(roomId));
}

/** A push was quicker than the sync. */
export function countPushedMessage(state: ChatState, roomId: string, eventId: string): void {
  const { pushedAhead } = state.reading;
  pushedAhead.set(roomId, (pushedAhead.get(roomId) ?? new Set()).add(eventId));
  countSoon(state, roomId);
}

const isBeingRead = (state: ChatState, roomId: string): boolean =>
  roomId === state.activeRoomId.value && globalThis.document?.visibilityState === "visible";

/** Something has changed what is unread there. */
export function countSoon(state: ChatState, roomId: string): void {
  if (isBeingRead(state, roomId))
    return state.timers.start(`unread in ${roomId}`, READING_MS, () => void countTogether(state, [roomId]));
  state.reading.uncountedRoomIds.add(roomId);
  countWaiting(state, COLLECT_MS);
}

function countWaiting(state: ChatState, pause: number): void {
  const { timers, reading } = state;
  if (!reading.isCountingUnread.value && !timers.isRunning("unread"))
    timers.start("unread", pause, () => void countAllWaiting(state));
}

/** After a night nearly every room has news, and each of them asks for a count: one at the end tells of all. */
async function countAllWaiting(state: ChatState): Promise<void> {
  const { uncountedRoomIds, isCountingUnread } = state.reading;
  const lastTime = (roomId: string) => roomOf(state, roomId)?.updatedAt ?? 0;
  const takeLatest = () => {
    const latestFirst = [...uncountedRoomIds].sort((a, b) => lastTime(b) - lastTime(a));
    const some = latestFirst.slice(0, ROOMS_PER_STEP);
    for (const roomId of some) uncountedRoomIds.delete(roomId);
    return some;
  };
  isCountingUnread.value = true;
  // one message or two are counted at once; as more keep coming, the pauses grow: else each of them would have its room counted
  for (let pause = COLLECT_MS / 2; uncountedRoomIds.size; pause = Math.min(2 * pause, BURST_MS)) {
    if (!(await countTogether(state, takeLatest()))) break;
    if (uncountedRoomIds.size < ROOMS_PER_STEP) await sleep(pause);
  }
  isCountingUnread.value = false;
  if (uncountedRoomIds.size && !state.closeSignal.aborted) countWaiting(state, AGAIN_MS); // the disk may have room again
}

/** A transaction for each would keep the database busy for long. Gives whether they could be counted. */
async function countTogether(state: ChatState, roomIds: string[]): Promise<boolean> {
  try {
    await findReceiptTimes(state, roomIds);
    await state.chatDbKitRef.value?.db.changeMessages(() => Promise.all(roomIds.map((roomId) => count(state, roomId))));
    return true;
  } catch (error) {
    if (state.closeSignal.aborted) return false;
    console.warn("[chat-store] unread messages not counted:", error);
    for (const roomId of roomIds) state.reading.uncountedRoomIds.add(roomId);
    countWaiting(state, AGAIN_MS);
    return false;
  }
}

/** Counts again where the client's view and the stored count differ. */
export function countDiffering(state: ChatState, rooms: Room[] = state.service.getRooms()): void {
  for (const room of rooms) {
    const row = roomOf(state, room.roomId);
    if (!row || row.membership === "invite") continue;
    const { unread, older } = countInClient(state, room, readHereUntil(state, row));
    const pushed = state.reading.pushedAhead.get(room.roomId)?.size ?? 0;
    if (row.unreadCount !== unread + older + pushed) countSoon(state, room.roomId);
  }
}
