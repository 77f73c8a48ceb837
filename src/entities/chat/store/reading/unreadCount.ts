/**
 * Counts the unread messages of a room. The count is never adjusted, but always computed from the client's events, the stored
 * messages, the server's count and the events known from push notifications.
 */
import type { Direction, MatrixEvent, NotificationCountType, Room } from "matrix-js-sdk";
import type { ChatDbKit } from "#entities/chat/kit/index";
import { clearedAtOf } from "../conversation/clearedHistory";
import { isBetweenTwo, isRemovedWithoutTrace, liveTimelineEvents, rawEventOf } from "../clientRoom";
import { callMessageFrom } from "../events/callRecord";
import { isHiddenRoom } from "../rooms/sortedRooms";
import type { ChatState } from "../state";
import { countPushedEvents } from "./pushedEvents";
import {
  joinTimeOf,
  timeOfOwnFirstMessage,
  isMessage,
  storedReadMarker,
  receiptTimeOf,
  receiptedUntil,
} from "./readMarker";

/** The screens show "99+" for more. */
const MAX_COUNTED = 100;

export const serverCountOf = (room: Room): number =>
  room.getUnreadNotificationCount("total" as NotificationCountType.Total) ?? 0;

const isCallInvitation = (event: MatrixEvent): boolean => event.getType() === "m.call.invite";

/** Whether the server counts an event as unread until it has a receipt. It counts each call that rings, too. */
const isCounted = ({ service }: ChatState, event: MatrixEvent): boolean =>
  !service.isMe(event.getSender() ?? "") &&
  (isMessage(event) || isCallInvitation(event)) &&
  !event.isRedacted() &&
  !isRemovedWithoutTrace(rawEventOf(event));

/** Messages of others, and their calls that ring or were missed. A call before an own one was answered, refused or returned. */
function unreadCandidates(state: ChatState, room: Room): MatrixEvent[] {
  const events = liveTimelineEvents(room);
  const isCall = (event: MatrixEvent) => event.getType().startsWith("m.call.");
  const lastOwnCall = events.findLastIndex((event) => isCall(event) && state.service.isMe(event.getSender() ?? ""));
  const ended = new Set(events.map((event) => event.getType() === "m.call.hangup" && event.getContent().call_id));
  return events.filter((event, i) => {
    if (!isCall(event)) return isCounted(state, event);
    if (i <= lastOwnCall) return false;
    if (isCallInvitation(event)) return !ended.has(event.getContent().call_id);
    return event.getType() === "m.call.hangup" && !!callMessageFrom(rawEventOf(event), room.roomId)?.callInfo?.missed;
  });
}

interface ClientCount {
  /** Unread messages among the client's events. */
  unread: number;
  /**
   * Unread messages that the server counts before the client's first event; 0 when the client's events go back to the
   * last read message.
   */
  older: number;
  /** Only messages after this time count as unread. 0 if all do, as in a chat of two that was never read. */
  since: number;
  /** The times of the client's first and last event. */
  from: number;
  to: number;
}

/** In a group, messages from before joining don't count. In a chat of two they do, since they were written to this user. */
function groupJoinedAt(state: ChatState, room: Room): number {
  const matrixKit = state.matrixKit.value;
  return matrixKit && isBetweenTwo(room, matrixKit) ? 0 : joinTimeOf(state, room);
}

export function countInClient(state: ChatState, room: Room, readUntil: number): ClientCount {
  const events = liveTimelineEvents(room);
  const receiptTime = receiptTimeOf(state, room);
  const since = Math.max(readUntil, receiptTime, clearedAtOf(state, room.roomId)) || groupJoinedAt(state, room);
  const from = events[0]?.getTs() ?? Infinity;
  const isBeginning = !room.getLiveTimeline().getPaginationToken("b" as Direction.Backward);
  const counted = events.filter((event) => event.getTs() > receiptTime && isCounted(state, event)).length;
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

/** The server counts calls that rang before the client's first event, even if they were answered. */
async function countAnsweredCallsBefore(state: ChatState, room: Room, from: number): Promise<number> {
  const receiptTime = receiptedUntil(state, room);
  const invited = new Set(
    liveTimelineEvents(room).map((event) => isCallInvitation(event) && event.getContent().call_id),
  );
  const calls = await state.chatDbKitRef.value!.messages.getCallsAfter(room.roomId, receiptTime);
  return calls.filter(
    ({ senderId, timestamp, callInfo: { callId, duration = 0, missed } = {} }) =>
      senderId !== state.accountAddress.value &&
      timestamp - duration * 1000 > receiptTime &&
      !invited.has(callId) &&
      (!missed || timestamp >= from),
  ).length;
}

/** Counts the stored messages of others. */
function countStored(
  state: ChatState,
  { messages }: ChatDbKit,
  roomId: string,
  time: number,
  { upTo, limit = MAX_COUNTED, except }: { upTo?: number; limit?: number; except?: ReadonlySet<string> } = {},
): Promise<number> {
  const after = Math.max(time, clearedAtOf(state, roomId));
  return messages.countInbound(roomId, { after, upTo }, state.accountAddress.value, limit, except);
}

/** Counts the unread messages of a room that the client knows. */
async function countInRoom(state: ChatState, kit: ChatDbKit, room: Room, readUntil: number): Promise<number> {
  const { roomId } = room;
  const { since, from, to, unread, older: olderAtServer } = countInClient(state, room, readUntil);
  let older = olderAtServer;
  const receiptTime = receiptedUntil(state, room);
  // the server still counts messages that were read here, as long as it has no receipt
  if (older && receiptTime < since)
    older -= await countStored(state, kit, roomId, receiptTime, { upTo: since, limit: older });
  if (older < MAX_COUNTED) {
    // older messages can have the same time as the client's first event
    const inClient = new Set(liveTimelineEvents(room).map((event) => event.getId()!));
    const stored =
      since && since < from ? await countStored(state, kit, roomId, since, { upTo: from, except: inClient }) : 0;
    if (older > stored) older -= await countAnsweredCallsBefore(state, room, from);
    // servers still count messages that were deleted a while after they were sent
    const isAllStored = older > stored && since && !(await kit.history.hasGapBetween(roomId, since, from));
    older = isAllStored ? stored : Math.max(stored, older);
  }
  return older + unread + (await countStored(state, kit, roomId, Math.max(since, to)));
}

/** The time up to which the room is read. `readUntil` and `readBefore` are the new read marker and the stored one. */
function latestReadTime(state: ChatState, room: Room | null, readUntil: number, readBefore: number): number {
  const latest = Math.max(readUntil, readBefore, room ? receiptTimeOf(state, room) : 0);
  if (latest || !room) return latest;
  if (countInClient(state, room, 0).older) return 0; // others wrote before the client's first event
  return timeOfOwnFirstMessage(state, room);
}

/** Counts the unread messages of a room, and stores the count with the read marker. Call it in a transaction over the messages. */
export async function updateUnreadCount(state: ChatState, roomId: string, readUntil = 0): Promise<number | undefined> {
  const kit = state.chatDbKitRef.value!;
  const row = await kit.rooms.getRoom(roomId);
  if (!row || row.membership === "invite") return undefined;
  const room = state.service.getRoom(roomId);
  const readBefore = storedReadMarker(state, row);
  const readNow = latestReadTime(state, room, readUntil, readBefore);
  let unread;
  if (room) unread = await countInRoom(state, kit, room, readNow);
  else if (readNow > readBefore) unread = await countStored(state, kit, roomId, readNow);
  else return row.unreadCount; // nothing new is known
  unread += await countPushedEvents(state, roomId);
  if (readBefore < (row.lastReadInboundTs ?? 0))
    await kit.rooms.updateRoom(roomId, { lastReadInboundTs: readNow, unreadCount: unread });
  else if (readNow > readBefore) await kit.rooms.markAsRead(roomId, readNow, unread);
  else if (unread !== row.unreadCount) await kit.rooms.setUnreadCount(roomId, unread);
  return unread;
}

/** The number of unread messages in all rooms. An invitation counts as one message. */
export function countUnread(state: ChatState): number {
  const counted = [...state.rooms.storedRoomMap.value.values()].filter((row) => !isHiddenRoom(state, row));
  return counted.reduce((sum, { unreadCount, membership }) => sum + (membership === "invite" ? 1 : unreadCount), 0);
}
