/**
 * Finds the gaps in a room's stored history. The sync skips events after an absence or in a burst, and events that were received
 * just before the page closed may not have been stored. So the events that the client holds of a room are compared with the stored
 * ones: if the two don't overlap, there is a gap between them. See `StoredHistory` for what is known before and after.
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
import { clearedAtOf } from "./clearedHistory";

const MESSAGE_TYPES = ["m.room.message", "m.call.hangup", POLL_START];

/** The first sync of a client may skip events in any room. */
export function handleNewClient(state: ChatState): void {
  const { client } = state.service;
  const kit = state.chatDbKitRef.value;
  if (!kit || client === state.conversation.startedClient.value) return;
  state.conversation.startedClient.value = client;
  clearPushedEvents(state);
  kit.history.compareAgain();
}

/**
 * Records a gap if there is one before the events that the client holds of the room, unless that was done since the sync may last
 * have skipped events. Returns false before the first room list: live events are not stored yet, and would seem to be missing. Also
 * returns false for a room that the account was removed from: the client's timeline may have a gap before the removal.
 */
export async function checkForGaps(state: ChatState, room: Room): Promise<boolean> {
  const kit = state.chatDbKitRef.value;
  if (!kit || !state.roomsInitialized.value || room.getMyMembership() !== "join") return false;
  await kit.history.compareOnce(room.roomId, (isCurrent) => compareWithStored(state, kit, room, isCurrent));
  return true;
}

const isMessage = ({ event }: MatrixEvent): boolean =>
  MESSAGE_TYPES.includes(event.type!) && !editTargetOf(event) && !isRemovedWithoutTrace(event);

/** `isCurrent` is false once the room has to be compared again. */
async function compareWithStored(
  state: ChatState,
  kit: ChatDbKit,
  room: Room,
  isCurrent: () => boolean,
): Promise<void> {
  const { roomId } = room;
  const { history } = kit;
  const timeline = liveTimelineEvents(room);
  const start = timeline[0]?.getTs() ?? Infinity;
  const isFromBeginning = !room.getLiveTimeline().getPaginationToken("b" as Direction.Backward);
  const clearedAt = clearedAtOf(state, roomId);
  const events = timeline.filter((event) => event.getTs() > clearedAt);
  const messages = events.filter(isMessage);
  await kit.eventWriter.flushWriteBuffer();
  const rows = await findRows(kit, roomId, messages);
  await correctTimes(kit, roomId, messages, rows);
  await storeEvents(state, roomId, events.map(rawEventOf), []); // edits, reactions, deletions
  const held = messages.map((event) => ({ time: event.getTs(), row: rows.get(event.getId()!) }));
  await history.recordGap(roomId, { start, isFromBeginning, messages: held });
  // The client may lack stored messages, for example because its saved state is outdated. Only the next sync can show whether
  // others are missing before them.
  const isBehind = (await history.hasNewerThan(roomId, newestTimeIn(room))) && !state.service.isUpToDate();
  if (!isCurrent()) return;
  if (!isBehind) return await history.endComparison(roomId, newestTimeIn(room));
  // the room counts as compared until that sync, whose events would otherwise not be stored at once
  void until(state.syncState)
    .toBe("SYNCING")
    .then(() => isCurrent() && history.compareAgain(roomId));
}

/** The stored messages by event id. Most are stored under the server's time, and found with one query. */
async function findRows(
  kit: ChatDbKit,
  roomId: string,
  events: readonly MatrixEvent[],
): Promise<ReadonlyMap<string, LocalMessage>> {
  const ids = new Set(events.map((event) => event.getId()!));
  const times = events.map((event) => event.getTs());
  const between = events.length
    ? await kit.messages.getMessagesBetween(roomId, Math.min(...times), Math.max(...times), events.length)
    : [];
  const found = between.filter(({ eventId }) => ids.delete(eventId ?? ""));
  const rows = [...found, ...(await kit.messages.getByEventIds(roomId, [...ids]))];
  return new Map(rows.map((row) => [row.eventId!, row]));
}

/** Own messages are stored with the time of this device until the server's is known. */
async function correctTimes(
  kit: ChatDbKit,
  roomId: string,
  events: readonly MatrixEvent[],
  rows: ReadonlyMap<string, LocalMessage>,
): Promise<void> {
  const times = events.map((event) => [event.getId()!, event.getTs()] as const);
  const changed = times.filter(([id, time]) => rows.has(id) && rows.get(id)!.timestamp !== time);
  if (changed.length) await kit.eventWriter.updateServerTimes(roomId, new Map(changed));
}
