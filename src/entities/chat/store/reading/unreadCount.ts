/**
 * How many messages are unread in a room: always made anew, from the events of the client, the stored messages, what the server
 * counts, and what pushes have told of.
 */
import type { Direction, MatrixEvent, NotificationCountType, Room } from "matrix-js-sdk";
import { clearedAtOf } from "../conversation/clearedHistory";
import { hasGapBetween } from "../conversation/storedRanges";
import { isBetweenTwo, isRemovedWithoutTrace, liveTimelineEvents, rawEventOf } from "../clientRoom";
import { callMessageFrom } from "../events/callRecord";
import { isHiddenRoom } from "../rooms/sortedRooms";
import type { ChatState } from "../state";
import { countPushedEvents } from "./pushedEvents";
import { joinTimeOf, timeOfOwnStart, isMessage, storedReadMarker, receiptTimeOf, receiptedUntil } from "./readMarker";

/** More stored ones are not counted with each new message: all that is shown of them is "99+". */
const MAX_COUNTED = 100;

export const serverCountOf = (room: Room): number =>
  room.getUnreadNotificationCount("total" as NotificationCountType.Total) ?? 0;

const isInvitation = (event: MatrixEvent): boolean => event.getType() === "m.call.invite";

/** What the server counts, until it is told of reading: each call that rings, too. */
const isCounted = ({ service }: ChatState, event: MatrixEvent): boolean =>
  !service.isMe(event.getSender() ?? "") &&
  (isMessage(event) || isInvitation(event)) &&
  !event.isRedacted() &&
  !isRemovedWithoutTrace(rawEventOf(event));

/** Messages of others, and their calls that ring or were missed: who takes or refuses one, or returns it, knows of it. */
function unreadCandidates(state: ChatState, room: Room): MatrixEvent[] {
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

interface ClientCount {
  unread: number;
  /**
   * Unread messages that the server counts before the client's first event; 0 when the client's events go back to the
   * last read message.
   */
  older: number;
  since: number;
  from: number;
  to: number;
}

/** What a group said before does not count; what somebody wrote to this account alone does, also before it accepted. */
function groupJoinedAt(state: ChatState, room: Room): number {
  const matrixKit = state.matrixKit.value;
  return matrixKit && isBetweenTwo(room, matrixKit) ? 0 : joinTimeOf(state, room);
}

export function countInClient(state: ChatState, room: Room, readUntil: number): ClientCount {
  const events = liveTimelineEvents(room);
  const since =
    Math.max(readUntil, receiptTimeOf(state, room), clearedAtOf(state, room.roomId)) || groupJoinedAt(state, room);
  const from = events[0]?.getTs() ?? Infinity;
  const isBeginning = !room.getLiveTimeline().getPaginationToken("b" as Direction.Backward);
  const told = receiptTimeOf(state, room);
  const counted = events.filter((event) => event.getTs() > told && isCounted(state, event)).length;
  return {
    unread: unreadCandidates(state, room).filter((event) => event.getTs() > since).length,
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

/** Calls that rang before the client's events: the server counts them, though they were taken, or count by their end. */
async function countAnsweredCallsBefore(state: ChatState, room: Room, from: number): Promise<number> {
  const told = receiptedUntil(state, room);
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

/** Inside a transaction over the messages. */
export async function count(state: ChatState, roomId: string, readUntil = 0): Promise<number | undefined> {
  const kit = state.chatDbKitRef.value!;
  const row = await kit.rooms.getRoom(roomId);
  if (!row || row.membership === "invite") return undefined;
  const room = state.service.getRoom(roomId);
  const readBefore = storedReadMarker(state, row);
  // an own text has not begun the chat where others wrote before the client's events
  const isBegun = () => !!room && !countInClient(state, room, 0).older;
  const readNow =
    Math.max(readUntil, readBefore, room ? receiptTimeOf(state, room) : 0) || (isBegun() ? timeOfOwnStart(state, room!) : 0);
  const stored = (time: number, upTo?: number, most = MAX_COUNTED) => {
    const after = Math.max(time, clearedAtOf(state, roomId));
    return kit.messages.countInbound(roomId, { after, upTo }, state.accountAddress.value, most);
  };
  let unread;
  if (room) {
    const { since, from, to, ...client } = countInClient(state, room, readNow);
    const told = receiptedUntil(state, room);
    // the server counts on until it is told of what was read here
    if (client.older && told < since) client.older -= await stored(told, since, client.older);
    if (client.older < MAX_COUNTED) {
      const older = since && since < from ? await stored(since, from - 1) : 0;
      if (client.older > older) client.older -= await countAnsweredCallsBefore(state, room, from);
      // servers count on what was deleted a while after it was sent
      const isAllStored = client.older > older && since && !(await hasGapBetween(kit, roomId, since, from));
      client.older = isAllStored ? older : Math.max(older, client.older);
    }
    unread = client.older + client.unread + (await stored(Math.max(since, to)));
  } else if (readNow > readBefore) unread = await stored(readNow);
  else return row.unreadCount; // nothing is known that was not then
  unread += await countPushedEvents(state, roomId);
  if (readBefore < (row.lastReadInboundTs ?? 0))
    await kit.rooms.updateRoom(roomId, { lastReadInboundTs: readNow, unreadCount: unread });
  else if (readNow > readBefore) await kit.rooms.markAsRead(roomId, readNow, unread);
  else if (unread !== row.unreadCount) await kit.rooms.setUnreadCount(roomId, unread);
  return unread;
}

/** An invitation counts as a message. */
export function countUnread(state: ChatState): number {
  const counted = [...state.rooms.storedRoomMap.value.values()].filter((row) => !isHiddenRoom(state, row));
  return counted.reduce((sum, { unreadCount, membership }) => sum + (membership === "invite" ? 1 : unreadCount), 0);
}
