/**
 * Finds the gaps in a room's stored history and records them. The sync skips events after an absence or in a burst, and events
 * that were received just before the page closed may not have been stored. So the events that the client holds of a room are
 * compared with the stored ones: if the two don't overlap, there is a gap between them.
 */
import { until } from "@vueuse/core";
import type { Direction, MatrixEvent, Room } from "matrix-js-sdk";
import type { ChatDbKit } from "#entities/chat/kit/index";
import type { LocalMessage } from "#entities/chat/types";
import { isRemovedWithoutTrace, liveTimelineEvents, newestTimeIn, rawEventOf } from "../clientRoom";
import { editTargetOf, POLL_START } from "../events/eventMessage";
import { storeEvents } from "../events/storeEvents";
import { clearPushedEvents } from "../reading/pushedEvents";
import type { ChatState } from "../state";
import { rangeAround, withGap } from "./storedRanges";

const MESSAGE_TYPES = ["m.room.message", "m.call.hangup", POLL_START];

/** The first sync of a client may skip events in any room. */
export function handleNewClient(state: ChatState): void {
  const { client } = state.service;
  const kit = state.chatDbKitRef.value;
  if (!kit || client === state.conversation.startedClient.value) return;
  state.conversation.startedClient.value = client;
  clearPushedEvents(state);
  kit.eventWriter.gaplessRooms.invalidate();
}

/** The sync may have skipped events of the room, or one could not be stored: the next `checkForGaps` compares it again. */
export function recheckRoom(state: ChatState, roomId: string): void {
  const room = state.service.getRoom(roomId);
  if (room) state.conversation.checkedRooms.delete(room);
  state.chatDbKitRef.value?.eventWriter.gaplessRooms.invalidate(roomId);
}

/** Records the whole history as a gap, to load the messages that the server withheld. The stored ones stay visible. */
export const refetchHistory = (state: ChatState, roomId: string): Promise<void> =>
  state.conversation.historyMutex.run(roomId, async () => {
    const kit = state.chatDbKitRef.value;
    if (!kit) return;
    const { after } = await rangeAround(kit, roomId, Infinity, true);
    await kit.history.changeGaps(roomId, (gaps) => gaps && withGap(gaps, 0, after));
  });

/**
 * Records a gap if there is one before the events that the client holds of the room. Does so once, until `recheckRoom` or a new
 * client, or until the next sync if the client lacks stored messages. Returns false before the first room list: live events are
 * not stored yet, and would seem to be missing.
 */
export async function checkForGaps(state: ChatState, room: Room): Promise<boolean> {
  const kit = state.chatDbKitRef.value;
  if (!kit || !state.roomsInitialized.value) return false;
  const { checkedRooms } = state.conversation;
  let check = checkedRooms.get(room);
  if (!check) {
    const isValid = () => checkedRooms.get(room) === check && state.service.getRoom(room.roomId) === room;
    check = state.conversation.historyMutex.run(room.roomId, () => compareWithStored(state, kit, room, isValid));
    checkedRooms.set(room, check);
    check.catch(() => checkedRooms.delete(room));
  }
  await check;
  return true;
}

const isMessage = ({ event }: MatrixEvent): boolean =>
  MESSAGE_TYPES.includes(event.type!) && !editTargetOf(event) && !isRemovedWithoutTrace(event);

/** The messages that the client holds of a room, and how far back its timeline goes. */
interface ClientMessages {
  messages: MatrixEvent[];
  timelineStart: number;
  isFromBeginning: boolean;
  clearedAt: number;
}

/** `isValid` is false once the room has to be checked again. */
async function compareWithStored(state: ChatState, kit: ChatDbKit, room: Room, isValid: () => boolean): Promise<void> {
  const { roomId } = room;
  const clearedAt = kit.eventWriter.getClearedAtTs(roomId) ?? 0;
  const timeline = liveTimelineEvents(room);
  const timelineStart = timeline[0]?.getTs() ?? Infinity;
  const isFromBeginning = !room.getLiveTimeline().getPaginationToken("b" as Direction.Backward);
  const events = timeline.filter((event) => event.getTs() > clearedAt);
  const messages = events.filter(isMessage);
  await kit.eventWriter.flushWriteBuffer();
  const rows = await findRows(kit, roomId, messages);
  await correctTimes(kit, roomId, messages, rows);
  await storeEvents(state, roomId, events.map(rawEventOf), []); // edits, reactions, deletions
  await recordGap(state, kit, roomId, { messages, timelineStart, isFromBeginning, clearedAt }, rows);
  const isBehind = await isClientBehind(state, kit, room);
  if (!isValid()) return;
  if (!isBehind) return await markGapless(kit, room);
  // the room stays in `checkedRooms` until the next sync, whose events would otherwise not be stored at once
  void until(state.syncState)
    .toBe("SYNCING")
    .then(() => isValid() && state.conversation.checkedRooms.delete(room));
}

/**
 * Whether there are stored messages that the client doesn't have yet, for example because its saved state is outdated. Only the next
 * sync can show whether others are missing before them.
 */
async function isClientBehind({ service }: ChatState, kit: ChatDbKit, room: Room): Promise<boolean> {
  if (service.isUpToDate() || (await kit.rooms.getRoom(room.roomId))?.joinedUpTo === undefined) return false;
  const lastTime = await kit.messages.getLastTimeOfOthers(room.roomId);
  return !service.isUpToDate() && lastTime > newestTimeIn(room);
}

/**
 * Records a gap if one of the client's messages is not stored, or if its timeline does not overlap with the stored history.
 * `rows` are the client's messages that were stored before the check.
 */
async function recordGap(
  state: ChatState,
  kit: ChatDbKit,
  roomId: string,
  { messages, timelineStart, isFromBeginning, clearedAt }: ClientMessages,
  rows: readonly LocalMessage[],
): Promise<void> {
  const storedIds = new Set(rows.map(({ eventId }) => eventId));
  const missing = messages.find((event) => !storedIds.has(event.getId()!));
  const areGapsRecorded =
    rows.every((row) => row.isTraced || row.senderId === state.accountAddress.value) &&
    (await kit.messages.areGapsRecorded(roomId, { after: clearedAt, before: messages[0]?.getTs() }));
  const range = { after: clearedAt, before: missing?.getTs() };
  // read before the room's row: a message that is stored in between changes `joinedUpTo`
  const lastTimeOfOthers = await kit.messages.getLastTimeOfOthers(roomId, range);
  const joinedUpTo = (await kit.rooms.getRoom(roomId))?.joinedUpTo ?? Infinity;
  const gaplessUntil = areGapsRecorded ? Math.min(joinedUpTo, lastTimeOfOthers) : 0;
  const overlaps = isFromBeginning || timelineStart <= Math.max(gaplessUntil, clearedAt);
  if (!missing && overlaps) return;
  // Own messages are stored when they are sent, so they don't prove that nothing is missing before them. But if the
  // timeline overlaps with them, only a few messages can be missing.
  const lastTime = await kit.messages.getLastSentTime(roomId, range);
  const isNearlyComplete = !areGapsRecorded || timelineStart <= Math.min(joinedUpTo, lastTime);
  const believedAfter = isNearlyComplete
    ? (await rangeAround(kit, roomId, areGapsRecorded ? gaplessUntil : Infinity, true)).after
    : undefined;
  // `gaps` is undefined if the room's history was never loaded: then loading begins at the newest event anyway
  await kit.history.changeGaps(roomId, (gaps) => gaps && withGap(gaps, gaplessUntil, believedAfter));
}

/** Most events are stored under the server's time, and found with one query. */
async function findRows(kit: ChatDbKit, roomId: string, events: readonly MatrixEvent[]): Promise<LocalMessage[]> {
  if (!events.length) return [];
  const ids = new Set(events.map((event) => event.getId()!));
  const times = events.map((event) => event.getTs());
  const between = await kit.messages.getMessagesBetween(roomId, Math.min(...times), Math.max(...times), events.length);
  const rows = between.filter(({ eventId }) => ids.delete(eventId ?? ""));
  return [...rows, ...(await kit.messages.getByEventIds(roomId, [...ids]))];
}

/** Own messages are stored with the time of this device until the server's is known. */
async function correctTimes(
  kit: ChatDbKit,
  roomId: string,
  events: readonly MatrixEvent[],
  rows: readonly LocalMessage[],
): Promise<void> {
  const storedTimes = new Map(rows.map(({ eventId, timestamp }) => [eventId, timestamp]));
  const changed = events
    .map((event) => [event.getId()!, event.getTs()] as const)
    .filter(([id, time]) => storedTimes.has(id) && storedTimes.get(id) !== time);
  if (changed.length) await kit.eventWriter.updateServerTimes(roomId, new Map(changed));
}

/** All gaps are recorded now, and new events follow on the stored ones. */
async function markGapless(kit: ChatDbKit, room: Room): Promise<void> {
  const { roomId } = room;
  const { gaplessRooms } = kit.eventWriter;
  gaplessRooms.add(roomId);
  if ((await kit.rooms.getRoom(roomId))?.joinedUpTo === undefined) return;
  if (!gaplessRooms.hasNoGap(roomId)) return; // an event has arrived since, and may never be stored
  // another tab may have stored messages that this client has not received
  const lastTime = await kit.messages.getLastTimeOfOthers(roomId);
  if (lastTime <= newestTimeIn(room)) await kit.rooms.updateRoom(roomId, { joinedUpTo: undefined });
}
