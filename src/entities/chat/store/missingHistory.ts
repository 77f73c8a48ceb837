/**
 * Finds the holes in a room's stored history. The sync brings only the last few events of each room, so after an absence,
 * or in a burst, others are passed over; and what was received when the page closed may not have been stored.
 */
import type { Direction, Room } from "matrix-js-sdk";
import { serverNow } from "#entities/chat/matrix/index";
import type { ChatDbKit, HistoryHole } from "#entities/chat/db/index";
import { yieldToEventLoop } from "#shared/lib/eventLoop";
import { liveTimelineEvents } from "./clientRoom";
import { editTargetOf, POLL_START } from "./eventMessage";
import type { ChatState } from "./state";

/** The holes still to be filled, the newest first. Nothing is known of a room that was never loaded. */
export async function holesOf(kit: ChatDbKit, roomId: string): Promise<HistoryHole[]> {
  const holes = (await kit.historyHoles.get(roomId)) ?? [{ after: 0, before: Infinity }];
  const clearedAt = kit.eventWriter.getClearedAtTs(roomId) ?? 0;
  return holes.filter(({ before }) => before > clearedAt);
}

/** Messages up to this time are not shown: they lie behind a hole, and seem to follow what they do not. */
export async function shownAfter(kit: ChatDbKit, roomId: string): Promise<number> {
  const [hole] = await holesOf(kit, roomId);
  return Math.max(kit.eventWriter.getClearedAtTs(roomId) ?? 0, hole?.token ? hole.before - 1 : 0);
}

async function addHole(kit: ChatDbKit, roomId: string, hole: HistoryHole): Promise<void> {
  if (!(await kit.historyHoles.get(roomId))) return; // its first load begins at the newest event anyway
  await kit.historyHoles.change(roomId, (holes = []) => [hole, ...(hole.after ? holes : [])]);
}

/** The sync passed over events before those that it brings now. */
export async function noteTimelineReset(state: ChatState, room: Room): Promise<void> {
  const kit = state.chatDbKitRef.value;
  const live = room.getLiveTimeline();
  const token = live.getPaginationToken("b" as Direction.Backward) ?? undefined;
  const older = room.getUnfilteredTimelineSet().getTimelines();
  const after = Math.max(0, ...older.map((timeline) => timeline.getEvents().at(-1)?.getTs() ?? 0));
  await yieldToEventLoop(); // the new events are added meanwhile
  const before = live.getEvents()[0]?.getTs() ?? serverNow();
  if (kit && kit === state.chatDbKitRef.value) await addHole(kit, room.roomId, { after, before, token });
}

const MESSAGE_TYPES = ["m.room.message", "m.call.hangup", POLL_START];

/**
 * Once for each room of a client: whether all that the client has of it is stored, too. False as long as that cannot be
 * told: before the first room list, live events are not taken yet.
 */
export async function compareWithClient(state: ChatState, room: Room): Promise<boolean> {
  const kit = state.chatDbKitRef.value;
  if (state.comparedRooms.value.has(room)) return true;
  if (!kit || !state.roomsInitialized.value) return false;
  state.comparedRooms.value.add(room);
  const clearedAt = kit.eventWriter.getClearedAtTs(room.roomId) ?? 0;
  const events = liveTimelineEvents(room).filter(
    (event) => MESSAGE_TYPES.includes(event.getType()) && !editTargetOf(event.event) && event.getTs() > clearedAt,
  );
  await kit.eventWriter.flushWriteBuffer();
  const rows = await kit.messages.getByEventIds(events.map((event) => event.getId()!));
  const stored = new Set(rows.map(({ eventId }) => eventId));
  const missing = events.find((event) => !stored.has(event.getId()!));
  if (!missing) return true;
  // own messages are stored when they are sent, whatever else is missing
  const older = await kit.messages.getMessages(room.roomId, 20, missing.getTs(), clearedAt);
  const last = older.findLast(({ senderId }) => senderId !== state.accountAddress.value) ?? older[0];
  await addHole(kit, room.roomId, { after: last?.timestamp ?? 0, before: Infinity });
  return true;
}
