/**
 * Finds the gaps in a room's stored history. The sync brings only the last few events of each room, so after an absence,
 * or in a burst, others are passed over; and what was received when the page closed may not have been stored.
 */
import type { Direction, MatrixEvent, Room } from "matrix-js-sdk";
import type { HistoryGap } from "#entities/chat/db/index";
import type { ChatDbKit } from "#entities/chat/kit/index";
import type { LocalMessage } from "#entities/chat/types";
import { isRemovedWithoutTrace, liveTimelineEvents, newestTimeIn } from "../clientRoom";
import { editTargetOf, POLL_START } from "../events/eventMessage";
import { storeEvents } from "../events/storeEvents";
import { forgetAllPushed } from "../reading/pushedAhead";
import type { ChatState } from "../state";
import { runExclusive } from "./runExclusive";

/** The gaps still to be filled, the newest first. Nothing is known of a room that was never loaded. */
export async function gapsOf(kit: ChatDbKit, roomId: string): Promise<HistoryGap[]> {
  const gaps = (await kit.historyGaps.get(roomId)) ?? [{ after: 0, before: Infinity }];
  const clearedAt = kit.eventWriter.getClearedAtTs(roomId) ?? 0;
  return gaps.filter(({ before }) => before > clearedAt);
}

export interface ContiguousRange {
  /** Exclusive. */
  after: number;
  /** Inclusive; Infinity where it goes on with what arrives. */
  upTo: number;
  /** Older messages are still at the server. */
  isContinued: boolean;
  /** Where the gap before it begins, if there is one. */
  gapAfter?: number;
  /** Of all in the room. */
  newestGap?: HistoryGap;
}

/** A time within a gap belongs to what follows it. */
export const isGapBefore = (gap: HistoryGap, time: number) => gap.after < time;

/**
 * The longest time range without a gap around `time`, by default around the newest message. With `isBelieved`, it
 * extends over gaps in which hardly any message is missing (see `HistoryGap.believedAfter`).
 */
export async function rangeAround(
  kit: ChatDbKit,
  roomId: string,
  time = Infinity,
  isBelieved = false,
): Promise<ContiguousRange> {
  const gaps = await gapsOf(kit, roomId);
  const begun = gaps.filter(({ token, believedAfter }) => token || believedAfter);
  const spans = ({ believedAfter = Infinity, token }: HistoryGap) => (isBelieved || !token) && believedAfter < time;
  const older = begun.find((gap) => isGapBefore(gap, time));
  const newer = begun.findLast((gap) => !isGapBefore(gap, time) && !spans(gap));
  const olderEnd = older && Math.min(older.before - 1, spans(older) ? older.believedAfter! : Infinity);
  return {
    after: Math.max(kit.eventWriter.getClearedAtTs(roomId) ?? 0, olderEnd ?? 0),
    upTo: newer?.after ?? Infinity,
    isContinued: !!older || gaps.length > begun.length,
    gapAfter: older?.after,
    newestGap: gaps[0],
  };
}

/** Nothing is missing between the two times. False as long as the room was not compared with the client: before, no gap is noted. */
export const isWholeBetween = async (kit: ChatDbKit, roomId: string, after: number, before: number) =>
  kit.eventWriter.gaplessRooms.has(roomId) &&
  !(await gapsOf(kit, roomId)).some((gap) => gap.after < before && gap.before > after);

/** Messages up to this time are not among the newest: they lie behind a gap, and seem to follow what they do not. */
export const shownAfter = async (kit: ChatDbKit, roomId: string) => (await rangeAround(kit, roomId)).after;

/** The gaps with one from a time up to the newest event of all: there, the next load begins. */
export const withGap = (gaps: HistoryGap[], after: number, believedAfter?: number): HistoryGap[] =>
  gaps.some((gap) => !gap.token && gap.after <= after)
    ? gaps
    : [{ after, before: Infinity, believedAfter }, ...gaps.filter((gap) => gap.after < after)];

/** A client that starts, also one that takes over from another, may pass over events. */
export function handleNewClient(state: ChatState): void {
  const { client } = state.service;
  const kit = state.chatDbKitRef.value;
  if (!kit || client === state.conversation.startedClient.value) return;
  state.conversation.startedClient.value = client;
  forgetAllPushed(state);
  kit.eventWriter.gaplessRooms.invalidate();
}

/** Something may have been passed over in a room, or could not be stored: it is compared once more. */
export function recheckRoom(state: ChatState, roomId: string): void {
  const room = state.service.getRoom(roomId);
  if (room) state.conversation.checkedRooms.delete(room);
  state.chatDbKitRef.value?.eventWriter.gaplessRooms.invalidate(roomId);
}

/** Messages may be missing anywhere in the room, since the server had kept some to itself: it is asked for all once more. */
export const refetchHistory = (state: ChatState, roomId: string): Promise<void> =>
  runExclusive(state, roomId, async () => {
    const kit = state.chatDbKitRef.value;
    if (!kit) return;
    const { after } = await rangeAround(kit, roomId, Infinity, true);
    await kit.historyGaps.change(roomId, (gaps) => gaps && withGap(gaps, 0, after));
  });

const MESSAGE_TYPES = ["m.room.message", "m.call.hangup", POLL_START];

/**
 * Once for each room of a client: whether all that the client has of it is stored, too, and follows on what was there before.
 * False as long as that cannot be told: before the first room list, live events are not taken yet.
 */
export async function checkForGaps(state: ChatState, room: Room): Promise<boolean> {
  const kit = state.chatDbKitRef.value;
  if (!kit || !state.roomsInitialized.value) return false;
  const { checkedRooms } = state.conversation;
  let comparing = checkedRooms.get(room);
  if (!comparing) {
    // something may be passed over once more meanwhile
    const isValid = () => checkedRooms.get(room) === comparing && state.service.getRoom(room.roomId) === room;
    comparing = runExclusive(state, room.roomId, () => compare(state, kit, room, isValid));
    checkedRooms.set(room, comparing);
    comparing.catch(() => checkedRooms.delete(room));
  }
  await comparing;
  return true;
}

/** Most are stored with the server's time, and read at once; the others are asked for one by one. */
async function storedOf(kit: ChatDbKit, roomId: string, events: readonly MatrixEvent[]): Promise<LocalMessage[]> {
  if (!events.length) return [];
  const ids = new Set(events.map((event) => event.getId()!));
  const times = events.map((event) => event.getTs());
  const between = await kit.messages.getMessagesBetween(roomId, Math.min(...times), Math.max(...times), events.length);
  const rows = between.filter(({ eventId }) => ids.delete(eventId ?? ""));
  return [...rows, ...(await kit.messages.getByEventIds(roomId, [...ids]))];
}

async function compare(state: ChatState, kit: ChatDbKit, room: Room, isValid: () => boolean): Promise<void> {
  const { roomId } = room;
  const clearedAt = kit.eventWriter.getClearedAtTs(roomId) ?? 0;
  const known = liveTimelineEvents(room);
  const events = known.filter((event) => event.getTs() > clearedAt);
  const isMessage = ({ event }: MatrixEvent) =>
    MESSAGE_TYPES.includes(event.type!) && !editTargetOf(event) && !isRemovedWithoutTrace(event);
  const messages = events.filter(isMessage);
  const first = known[0]?.getTs() ?? Infinity;
  const isBeginning = !room.getLiveTimeline().getPaginationToken("b" as Direction.Backward);
  await kit.eventWriter.flushWriteBuffer();
  const rows = await storedOf(kit, roomId, messages);
  const stored = new Map(rows.map(({ eventId, timestamp }) => [eventId, timestamp]));
  const times = messages.map((event) => [event.getId()!, event.getTs()] as const);
  const moved = times.filter(([id, time]) => stored.has(id) && stored.get(id) !== time);
  if (moved.length) await kit.eventWriter.updateServerTimes(roomId, new Map(moved));
  await storeEvents(
    state,
    roomId,
    events.map(({ event }) => event),
    [],
  );

  const missing = messages.find((event) => !stored.has(event.getId()!));
  const isTraced =
    rows.every((row) => row.isTraced || row.senderId === state.accountAddress.value) &&
    (await kit.messages.hasRecordedGaps(roomId, { after: clearedAt, before: messages[0]?.getTs() }));
  // in this order: what is stored meanwhile may change the first, but leaves a mark in the room's row
  const range = { after: clearedAt, before: missing?.getTs() };
  const lastTimeOfOthers = await kit.messages.getLastTimeOfOthers(roomId, range);
  const joinedUpTo = (await kit.rooms.getRoom(roomId))?.joinedUpTo ?? Infinity;
  const joined = isTraced ? Math.min(joinedUpTo, lastTimeOfOthers) : 0;
  const isWhole = !missing && (isBeginning || first <= Math.max(joined, clearedAt));
  if (!isWhole) {
    // Where only the user has written of late, hardly anything is missing, though nothing shows it.
    const lastTime = await kit.messages.getLastSentTime(roomId, range);
    const isBelieved = !isTraced || first <= Math.min(joinedUpTo, lastTime);
    const believedAfter = isBelieved
      ? (await rangeAround(kit, roomId, isTraced ? joined : Infinity, true)).after
      : undefined;
    // the first load of a room begins at its newest event anyway
    await kit.historyGaps.change(roomId, (gaps) => gaps && withGap(gaps, joined, believedAfter));
  }
  if (!isValid()) return;
  kit.eventWriter.gaplessRooms.add(roomId);
  if ((await kit.rooms.getRoom(roomId))?.joinedUpTo === undefined) return;
  if (!kit.eventWriter.gaplessRooms.hasNoGap(roomId)) return; // something has arrived since, and may never be stored
  // another tab may have stored something that this client has not heard of yet
  const [newest] = await kit.messages.getMessages(roomId, 1);
  if (!newest || newest.timestamp <= newestTimeIn(room)) await kit.rooms.updateRoom(roomId, { joinedUpTo: undefined });
}
