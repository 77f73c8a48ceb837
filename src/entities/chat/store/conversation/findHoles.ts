/**
 * Finds the holes in a room's stored history. The sync brings only the last few events of each room, so after an absence,
 * or in a burst, others are passed over; and what was received when the page closed may not have been stored.
 */
import type { Direction, MatrixEvent, Room } from "matrix-js-sdk";
import { serverNow } from "#entities/chat/matrix/index";
import type { HistoryHole } from "#entities/chat/db/index";
import type { ChatDbKit } from "#entities/chat/kit/index";
import type { LocalMessage } from "#entities/chat/types";
import { yieldToEventLoop } from "#shared/lib/eventLoop";
import { applyChange, changesAnotherMessage } from "../events/changedMessages";
import { isErased, liveTimelineEvents } from "../clientRoom";
import { editTargetOf, POLL_START } from "../events/eventMessage";
import { redact, redactedIdOf } from "../events/redactions";
import type { ChatState } from "../state";

/** The holes still to be filled, the newest first. Nothing is known of a room that was never loaded. */
export async function holesOf(kit: ChatDbKit, roomId: string): Promise<HistoryHole[]> {
  const holes = (await kit.historyHoles.get(roomId)) ?? [{ after: 0, before: Infinity }];
  const clearedAt = kit.eventWriter.getClearedAtTs(roomId) ?? 0;
  return holes.filter(({ before }) => before > clearedAt);
}

export interface WholeStretch {
  /** Exclusive. */
  after: number;
  /** Inclusive; Infinity where it goes on with what arrives. */
  upTo: number;
  /** Older messages are still at the server. */
  isContinued: boolean;
  /** Where the hole before it begins, if there is one. */
  holeAfter?: number;
}

/** A time within a hole belongs to what follows it. */
export const isBefore = (hole: HistoryHole, time: number) => hole.after < time;

/** The times around one, by default the newest, between which no message is missing. A hole not yet begun hides nothing. */
export async function wholeAround(kit: ChatDbKit, roomId: string, time = Infinity): Promise<WholeStretch> {
  const holes = await holesOf(kit, roomId);
  const begun = holes.filter(({ token }) => token);
  const older = begun.find((hole) => isBefore(hole, time));
  const newer = begun.findLast((hole) => !isBefore(hole, time));
  return {
    after: Math.max(kit.eventWriter.getClearedAtTs(roomId) ?? 0, older ? older.before - 1 : 0),
    upTo: newer?.after ?? Infinity,
    isContinued: !!older || holes.length > begun.length,
    holeAfter: older?.after,
  };
}

/** Messages up to this time are not among the newest: they lie behind a hole, and seem to follow what they do not. */
export const shownAfter = async (kit: ChatDbKit, roomId: string) => (await wholeAround(kit, roomId)).after;

async function addHole(kit: ChatDbKit, roomId: string, hole: HistoryHole): Promise<void> {
  if (!(await kit.historyHoles.get(roomId))) return; // its first load begins at the newest event anyway
  await kit.historyHoles.change(roomId, (holes = []) => [hole, ...(hole.after ? holes : [])]);
}

/** The room was left and forgotten: should the account come back, the client does not know that it was away. */
export async function noteAbsence({ chatDbKitRef }: ChatState, roomId: string): Promise<void> {
  const kit = chatDbKitRef.value;
  const [newest] = (await kit?.messages.getMessages(roomId, 1)) ?? [];
  if (kit && newest) await addHole(kit, roomId, { after: newest.timestamp, before: Infinity });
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
  if (kit) await addHole(kit, room.roomId, { after, before, token });
}

/** A client that starts, also one that takes over from another, may pass over events after those stored by then. */
export function noteClientStart(state: ChatState): void {
  const { client } = state.service;
  const kit = state.chatDbKitRef.value;
  if (!kit || client === state.startedClient.value) return;
  state.startedClient.value = client;
  state.pushedAhead.clear(); // it knows all that there was
  const newest = kit.db.messages.toCollection().lastKey();
  state.newestBeforeStart.value = Promise.resolve(newest).then(Number, () => 0);
}

const LOOK_BACK = 100;
const MESSAGE_TYPES = ["m.room.message", "m.call.hangup", POLL_START];

/**
 * Once for each room of a client: whether all that the client has of it is stored, too, and joins what was stored before this
 * start. False as long as that cannot be told: before the first room list, live events are not taken yet.
 */
export async function compareWithClient(state: ChatState, room: Room): Promise<boolean> {
  const kit = state.chatDbKitRef.value;
  if (!kit || !state.roomsInitialized.value) return false;
  let comparing = state.comparedRooms.get(room);
  if (!comparing) {
    comparing = compare(state, kit, room);
    state.comparedRooms.set(room, comparing);
    comparing.catch(() => state.comparedRooms.delete(room));
  }
  await comparing;
  return true;
}

async function compare(state: ChatState, kit: ChatDbKit, room: Room): Promise<void> {
  const { roomId } = room;
  const clearedAt = kit.eventWriter.getClearedAtTs(roomId) ?? 0;
  const events = liveTimelineEvents(room).filter((event) => event.getTs() > clearedAt);
  const isMessage = ({ event }: MatrixEvent) =>
    MESSAGE_TYPES.includes(event.type!) && !editTargetOf(event) && !isErased(event);
  const messages = events.filter(isMessage);
  await kit.eventWriter.flushWriteBuffer();
  const rows = await kit.messages.getByEventIds(messages.map((event) => event.getId()!));
  const stored = new Map(rows.map((row) => [row.eventId, row]));
  await kit.eventWriter.takeServerTimes(roomId, new Map(messages.map((event) => [event.getId()!, event.getTs()])));

  // own messages are stored when they are sent, whatever else is missing
  const isOfOthers = ({ senderId }: LocalMessage) => senderId !== state.accountAddress.value;
  const newestBefore = await state.newestBeforeStart.value;
  const isJoint = (row: LocalMessage) => isOfOthers(row) && row.localId! <= newestBefore;
  // loaded since the start only, it may be on screen already, and lacks nothing but the holes that are known
  const isNew = !(await kit.messages.hasAnyUpTo(roomId, newestBefore));
  const first = messages.map((event) => stored.get(event.getId()!)).find((row) => !row || isOfOthers(row));
  const isWhole = messages.every((event) => stored.has(event.getId()!));
  const isBeginning = !room.getLiveTimeline().getPaginationToken("b" as Direction.Backward);
  if (isWhole && (isBeginning || isNew || (first && isJoint(first)))) {
    for (const { event } of events) {
      const redactedId = event.type === "m.room.redaction" && redactedIdOf(event);
      if (redactedId) await redact(state, roomId, redactedId, event);
      else if (changesAnotherMessage(event)) await applyChange(state, event, roomId);
    }
    return;
  }
  const missing = messages.find((event) => !stored.has(event.getId()!)) ?? events[0];
  const older = await kit.messages.getMessages(roomId, LOOK_BACK, missing?.getTs(), clearedAt);
  const last = older.findLast(isNew ? isOfOthers : isJoint) ?? (older.length < LOOK_BACK ? undefined : older[0]);
  await addHole(kit, roomId, { after: last?.timestamp ?? 0, before: Infinity });
}
