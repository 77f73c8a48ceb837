/**
 * How many messages are unread, in each room and in all. A room's count is always made anew, from all that is known at that
 * moment: what was read, here or elsewhere, the events of the client, the stored messages, and what pushes have told of.
 */
import type { Direction, MatrixEvent, NotificationCountType, Room } from "matrix-js-sdk";
import { serverNow } from "#entities/chat/matrix/index";
import type { LocalRoom } from "#entities/chat/types";
import { sleep } from "#shared/lib/timeout";
import { clearedAtOf } from "../conversation/clearedHistory";
import { isErased, liveTimelineEvents, rawEventOf, type RawEvent } from "../clientRoom";
import { editTargetOf, POLL_START } from "../events/eventMessage";
import type { ChatState } from "../state";
import { callMessageFrom } from "../events/callRecord";
import { roomOf } from "./roomMirror";
import { isHiddenRoom } from "./sortedRooms";

/** A message in the open conversation is mostly read before this is over. */
const READING_MS = 500;
const COLLECT_MS = 100;
const BURST_MS = 1000;
const AGAIN_MS = 3000;
const ROOMS_PER_STEP = 50;
/** More stored ones are not counted with each new message: all that is shown of them is "99+". */
const MOST_COUNTED = 100;
/** On a poor line the server's answer may take a minute: what is new is counted before. */
const ASKING_MS = 2000;
const CLOCK_DOUBT_MS = 60_000;

export const serverCountOf = (room: Room): number =>
  room.getUnreadNotificationCount("total" as NotificationCountType.Total) ?? 0;

const isMessage = (event: MatrixEvent): boolean =>
  [POLL_START, "m.room.message"].includes(event.getType()) && !editTargetOf(rawEventOf(event));

const isInvitation = (event: MatrixEvent): boolean => event.getType() === "m.call.invite";

/** What the server counts, until it is told of reading: each call that rings, too. */
const isCounted = ({ service }: ChatState, event: MatrixEvent): boolean =>
  !service.isMe(event.getSender() ?? "") &&
  (isMessage(event) || isInvitation(event)) &&
  !event.isRedacted() &&
  !isErased(rawEventOf(event));

/** Messages of others, and their calls that ring or were missed: who takes or refuses one, or returns it, knows of it. */
function toRead(state: ChatState, room: Room): MatrixEvent[] {
  const events = liveTimelineEvents(room);
  const isCall = (event: MatrixEvent) => event.getType().startsWith("m.call.");
  const lastOwnCall = events.findLastIndex((event) => isCall(event) && state.service.isMe(event.getSender() ?? ""));
  const ended = new Set(events.map((event) => event.getType() === "m.call.hangup" && event.getContent().call_id));
  return events.filter((event, i) => {
    if (!isCall(event)) return isCounted(state, event);
    if (i <= lastOwnCall) return false;
    if (isInvitation(event)) return !ended.has(event.getContent().call_id);
    return event.getType() === "m.call.hangup" && !!callMessageFrom(rawEventOf(event), room.roomId)?.callInfo?.missed;
  });
}

/** Of the client's events. */
const firstTimeIn = (room: Room): number => liveTimelineEvents(room)[0]?.getTs() ?? Infinity;

const ownReceipt = ({ service }: ChatState, room: Room) =>
  room.getReadReceiptForUserId(service.getUserId() ?? "", true);

/** Here or on another device: else nothing tells where the unread messages begin. */
export function wasEverRead(state: ChatState, roomId: string): boolean {
  const room = state.service.getRoom(roomId);
  return !!roomOf(state, roomId)?.lastReadInboundTs || (!!room && !!ownReceipt(state, room));
}

/** What the server was told of. */
function receiptTimeOf(state: ChatState, room: Room): number {
  const id = ownReceipt(state, room)?.eventId ?? "";
  return room.findEventById(id)?.getTs() ?? state.receiptTimes.get(id) ?? 0;
}

/** Up to when everything is read, by the events of the client: who has written has read, too. */
export function readUntilBy(state: ChatState, room: Room): number {
  const isOwn = (event: MatrixEvent) => state.service.isMe(event.getSender() ?? "") && !event.getId()?.startsWith("~");
  const answer = liveTimelineEvents(room).findLast((event) => isOwn(event) && isMessage(event));
  return Math.max(receiptTimeOf(state, room), answer?.getTs() ?? 0);
}

/**
 * What was read last on another device may be older than the client's events, or among those that the sync left out. The server is
 * asked only where messages are stored that may be read: after a night that is so in few of hundreds of rooms, until one is opened.
 * Gives whether that is news.
 */
async function findReceiptTime(state: ChatState, room: Room, isOpened: boolean): Promise<boolean> {
  const { service, receiptTimes } = state;
  const { roomId } = room;
  const receipt = ownReceipt(state, room);
  if (!receipt || receiptTimes.has(receipt.eventId) || room.findEventById(receipt.eventId)) return false;
  const { messages } = state.chatDbKitRef.value ?? {};
  const readHere = readHereUntil(state, roomOf(state, roomId));
  const isNews = receipt.data.ts > readHere;
  let time = await messages?.getServerTime(receipt.eventId);
  if (
    !time &&
    isNews &&
    (isOpened || (await messages?.hasAny(roomId, { after: readHere, before: firstTimeIn(room) })))
  ) {
    const event: RawEvent | null = await service.fetchRoomEvent(roomId, receipt.eventId);
    time = event?.origin_server_ts;
  }
  if (!time) return false;
  receiptTimes.set(receipt.eventId, time);
  return isNews;
}

/** How the user came. Nothing where a change of name has taken the place of the event. */
export function arrivalIn({ service }: ChatState, room: Room): MatrixEvent | undefined {
  const event = room.currentState.getStateEvents("m.room.member", service.getUserId() ?? "");
  return event && event.getPrevContent().membership !== "join" ? event : undefined;
}

/** Up to when this device has read. A clock that was ahead may have noted a time that is still to come: it tells nothing. */
export function readHereUntil({ service }: ChatState, row: LocalRoom | undefined): number {
  const { id = "", lastReadInboundTs: noted = 0 } = row ?? {};
  const room = service.getRoom(id);
  const newest = room ? (liveTimelineEvents(room).at(-1)?.getTs() ?? 0) : Infinity;
  return noted > Math.max(newest, serverNow()) + CLOCK_DOUBT_MS ? 0 : noted;
}

interface ClientCount {
  unread: number;
  /** As many more does the server count before the client's events; 0 where these go back to what was read last. */
  older: number;
  since: number;
  from: number;
  to: number;
}

function countInClient(state: ChatState, room: Room, readUntil: number): ClientCount {
  const events = liveTimelineEvents(room);
  const since =
    Math.max(readUntil, readUntilBy(state, room), clearedAtOf(state, room.roomId)) ||
    (arrivalIn(state, room)?.getTs() ?? 0); // what was said before does not count
  const from = events[0]?.getTs() ?? Infinity;
  const isBeginning = !room.getLiveTimeline().getPaginationToken("b" as Direction.Backward);
  const told = receiptTimeOf(state, room);
  const counted = events.filter((event) => event.getTs() > told && isCounted(state, event)).length;
  return {
    unread: toRead(state, room).filter((event) => event.getTs() > since).length,
    older: since && (from <= since || isBeginning) ? 0 : Math.max(0, serverCountOf(room) - counted),
    since,
    from,
    to: events.at(-1)?.getTs() ?? 0,
  };
}

/** For a room that is not stored yet. */
export function firstUnreadCount(state: ChatState, room: Room): number {
  const { unread, older } = countInClient(state, room, 0);
  return unread + older;
}

/** An answer that another device gave may be stored, and too old for the client's events. */
async function withStoredAnswer(state: ChatState, room: Room, readUntil: number): Promise<number> {
  const upTo = firstTimeIn(room);
  if (upTo <= readUntil) return readUntil;
  const { messages } = state.chatDbKitRef.value!;
  const range = { after: readUntil, upTo, most: MOST_COUNTED };
  return Math.max(readUntil, await messages.getLastAnswerTime(room.roomId, state.accountAddress.value, range));
}

/** Up to when the server counts nothing. When it was told is always known, if not of which message. */
const toldUntil = (state: ChatState, room: Room): number =>
  receiptTimeOf(state, room) || (ownReceipt(state, room)?.data.ts ?? arrivalIn(state, room)?.getTs() ?? 0);

/** Calls that rang before the client's events: the server counts them, though they were taken, or count by their end. */
async function countRungBefore(state: ChatState, room: Room, from: number): Promise<number> {
  const told = toldUntil(state, room);
  const invited = new Set(liveTimelineEvents(room).map((event) => isInvitation(event) && event.getContent().call_id));
  const calls = await state.chatDbKitRef.value!.messages.getCallsAfter(room.roomId, told);
  return calls.filter(
    ({ senderId, timestamp, callInfo: { callId, duration = 0, missed } = {} }) =>
      senderId !== state.accountAddress.value &&
      timestamp - duration * 1000 > told &&
      !invited.has(callId) &&
      (!missed || timestamp >= from),
  ).length;
}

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
  if (readUntilBy(state, room) > readHereUntil(state, roomOf(state, roomId))) await recountUnread(state, roomId);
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

/** Inside a transaction over the messages. */
async function count(state: ChatState, roomId: string, readUntil = 0): Promise<number | undefined> {
  const kit = state.chatDbKitRef.value!;
  const row = await kit.rooms.getRoom(roomId);
  if (!row || row.membership === "invite") return undefined;
  const room = state.service.getRoom(roomId);
  const readBefore = readHereUntil(state, row);
  const readNow = room
    ? await withStoredAnswer(state, room, Math.max(readUntil, readBefore, readUntilBy(state, room)))
    : Math.max(readUntil, readBefore);
  const stored = (time: number, upTo?: number, most = MOST_COUNTED) => {
    const after = Math.max(time, clearedAtOf(state, roomId));
    return kit.messages.countInbound(roomId, { after, upTo }, state.accountAddress.value, most);
  };
  let unread;
  if (room) {
    const { since, from, to, ...client } = countInClient(state, room, readNow);
    const told = toldUntil(state, room);
    // the server counts on, where an answer shows that more was read than it was told of
    if (client.older && told < since) client.older -= await stored(told, since, client.older);
    if (client.older < MOST_COUNTED) {
      const older = since && since < from ? await stored(since, from - 1) : 0;
      if (client.older > older) client.older -= await countRungBefore(state, room, from);
      client.older = Math.max(older, client.older);
    }
    unread = client.older + client.unread + (await stored(Math.max(since, to)));
  } else if (readNow > readBefore) unread = await stored(readNow);
  else return row.unreadCount; // nothing is known that was not then
  unread += await countPushed(state, roomId);
  if (readBefore < (row.lastReadInboundTs ?? 0))
    await kit.rooms.updateRoom(roomId, { lastReadInboundTs: readNow, unreadCount: unread });
  else if (readNow > readBefore) await kit.rooms.markAsRead(roomId, readNow, unread);
  else if (unread !== row.unreadCount) await kit.rooms.setUnreadCount(roomId, unread);
  return unread;
}

/** What only pushes have told of. */
async function countPushed({ pushedAhead, chatDbKitRef, service }: ChatState, roomId: string): Promise<number> {
  const pushed = pushedAhead.get(roomId);
  if (!pushed) return 0;
  const stored = (await chatDbKitRef.value?.messages.getByEventIds(roomId, [...pushed])) ?? [];
  for (const { eventId } of stored) pushed.delete(eventId!);
  for (const eventId of pushed) if (service.getRoom(roomId)?.findEventById(eventId)) pushed.delete(eventId);
  if (!pushed.size) pushedAhead.delete(roomId);
  return pushed.size;
}

/** A push was quicker than the sync. */
export function countPushedMessage(state: ChatState, roomId: string, eventId: string): void {
  const { pushedAhead } = state;
  pushedAhead.set(roomId, (pushedAhead.get(roomId) ?? new Set()).add(eventId));
  countSoon(state, roomId);
}

const isBeingRead = (state: ChatState, roomId: string): boolean =>
  roomId === state.activeRoomId.value && globalThis.document?.visibilityState === "visible";

/** Something has changed what is unread there. */
export function countSoon(state: ChatState, roomId: string): void {
  if (isBeingRead(state, roomId))
    return state.timers.start(`unread in ${roomId}`, READING_MS, () => void countTogether(state, [roomId]));
  state.uncountedRoomIds.add(roomId);
  countWaiting(state, COLLECT_MS);
}

function countWaiting(state: ChatState, pause: number): void {
  const { timers, isCountingUnread } = state;
  if (!isCountingUnread.value && !timers.isRunning("unread"))
    timers.start("unread", pause, () => void countAllWaiting(state));
}

/** After a night nearly every room has news, and each of them asks for a count: one at the end tells of all. */
async function countAllWaiting(state: ChatState): Promise<void> {
  const { uncountedRoomIds, isCountingUnread, ending } = state;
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
  if (uncountedRoomIds.size && !ending.signal.aborted) countWaiting(state, AGAIN_MS); // the disk may have room again
}

/** A transaction for each would keep the database busy for long. Gives whether they could be counted. */
async function countTogether(state: ChatState, roomIds: string[]): Promise<boolean> {
  try {
    await findReceiptTimes(state, roomIds);
    await state.chatDbKitRef.value?.db.changeMessages(() => Promise.all(roomIds.map((roomId) => count(state, roomId))));
    return true;
  } catch (error) {
    if (state.ending.signal.aborted) return false;
    console.warn("[chat-store] unread messages not counted:", error);
    for (const roomId of roomIds) state.uncountedRoomIds.add(roomId);
    countWaiting(state, AGAIN_MS);
    return false;
  }
}

/** Counts again where the client's view and the stored count differ. */
export function countDiffering(state: ChatState, rooms: Room[] = state.service.getRooms()): void {
  for (const room of rooms) {
    const row = state.storedRoomMap.value.get(room.roomId);
    if (!row || row.membership === "invite") continue;
    const { unread, older } = countInClient(state, room, readHereUntil(state, row));
    const pushed = state.pushedAhead.get(room.roomId)?.size ?? 0;
    if (row.unreadCount !== unread + older + pushed) countSoon(state, room.roomId);
  }
}

/** An invitation counts as a message. */
export function countUnread(state: ChatState): number {
  const counted = [...state.storedRoomMap.value.values()].filter((row) => !isHiddenRoom(state, row));
  return counted.reduce((sum, { unreadCount, membership }) => sum + (membership === "invite" ? 1 : unreadCount), 0);
}
