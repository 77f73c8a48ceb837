/** Up to when the account has read a room: here, or on another device. */
import { MatrixError, type MatrixEvent, type Room } from "matrix-js-sdk";
import { serverNow } from "#entities/chat/matrix/index";
import type { LocalRoom } from "#entities/chat/types";
import { liveTimelineEvents, rawEventOf, type RawEvent } from "../clientRoom";
import { editTargetOf, POLL_START } from "../events/eventMessage";
import { roomOf } from "../rooms/roomMirror";
import type { ChatState } from "../state";

const CLOCK_TOLERANCE_MS = 60_000;

export const isMessage = (event: MatrixEvent): boolean =>
  [POLL_START, "m.room.message"].includes(event.getType()) && !editTargetOf(rawEventOf(event));

const firstTimeIn = (room: Room): number => liveTimelineEvents(room)[0]?.getTs() ?? Infinity;

const ownReceipt = ({ service }: ChatState, room: Room) =>
  room.getReadReceiptForUserId(service.getUserId() ?? "", true);

type OwnReceipt = NonNullable<ReturnType<typeof ownReceipt>>;

/** On this device or another one. Otherwise it is unknown where the unread messages begin. */
export function wasEverRead(state: ChatState, roomId: string): boolean {
  const room = state.service.getRoom(roomId);
  return !!roomOf(state, roomId)?.lastReadInboundTs || (!!room && !!ownReceipt(state, room));
}

/**
 * The read marker in the database. A time in the future is ignored, since it comes from a wrong clock. After rejoining a
 * group, all earlier messages count as read.
 */
export function storedReadMarker({ service }: ChatState, row: LocalRoom | undefined): number {
  const { id = "", lastReadInboundTs: marker = 0, isGroup, joinedAt = 0 } = row ?? {};
  const room = service.getRoom(id);
  const newest = room ? (liveTimelineEvents(room).at(-1)?.getTs() ?? 0) : Infinity;
  if (!marker || marker > Math.max(newest, serverNow()) + CLOCK_TOLERANCE_MS) return 0;
  return isGroup ? Math.max(marker, joinedAt) : marker;
}

/** Includes a marker that was moved a moment ago and is not stored yet. */
export const getReadMarker = (state: ChatState, roomId: string, row = roomOf(state, roomId)): number =>
  Math.max(storedReadMarker(state, row), state.reading.newMarkers.get(roomId) ?? 0);

/** Time of the event that the user's last receipt names, 0 if unknown. */
export function receiptTimeOf(state: ChatState, room: Room): number {
  const id = ownReceipt(state, room)?.eventId ?? "";
  return room.findEventById(id)?.getTs() ?? state.reading.receiptTimes.get(id) ?? 0;
}

/**
 * The time of the client's first message in the room if the user wrote it, else 0. It counts as the read marker where there is no other:
 * older versions send no receipt for the first message of a conversation.
 */
export function timeOfOwnFirstMessage({ service }: ChatState, room: Room): number {
  const first = liveTimelineEvents(room).find(isMessage);
  return first && service.isMe(first.getSender() ?? "") ? first.getTs() : 0;
}

/**
 * Messages up to this time are not in the server's unread count. If the event of the last receipt is unknown, it is the
 * time of the receipt itself; without a receipt, the time of joining.
 */
export const receiptedUntil = (state: ChatState, room: Room): number =>
  receiptTimeOf(state, room) || (ownReceipt(state, room)?.data.ts ?? joinTimeOf(state, room));

/** The event by which the user joined. Undefined if a later change of name has replaced it. */
export function joinEventIn({ service }: ChatState, room: Room): MatrixEvent | undefined {
  const event = room.currentState.getStateEvents("m.room.member", service.getUserId() ?? "");
  return event && event.getPrevContent().membership !== "join" ? event : undefined;
}

/** When the user joined the room. After a change of name, only its row still has that time, or the one of the invitation. */
export const joinTimeOf = (state: ChatState, room: Room): number =>
  joinEventIn(state, room)?.getTs() ?? roomOf(state, room.roomId)?.joinedAt ?? 0;

/** For an event that the server no longer has, the time of the receipt. Undefined if the server can't be reached. */
async function fetchEventTime({ service }: ChatState, roomId: string, { eventId, data }: OwnReceipt) {
  try {
    const event: RawEvent | undefined = await service.client?.fetchRoomEvent(roomId, eventId);
    return event?.origin_server_ts;
  } catch (error) {
    return error instanceof MatrixError && error.errcode === "M_NOT_FOUND" ? data.ts : undefined;
  }
}

/**
 * The user's last receipt, sent by another device, may name an event that the client does not have. Its time is then looked up in the
 * database, or requested from the server. To keep the requests few, that is done only for a room that is opened, or has stored
 * messages that the receipt may mark as read. Returns whether the receipt is newer than the stored read marker.
 */
export async function fetchReceiptTime(state: ChatState, room: Room, isOpened: boolean): Promise<boolean> {
  const { receiptTimes } = state.reading;
  const { roomId } = room;
  const receipt = ownReceipt(state, room);
  if (!receipt || receiptTimes.has(receipt.eventId) || room.findEventById(receipt.eventId)) return false;
  const { messages } = state.chatDbKitRef.value ?? {};
  const readUntil = storedReadMarker(state, roomOf(state, roomId));
  const isNewer = receipt.data.ts > readUntil;
  let time = await messages?.getServerTime(receipt.eventId);
  if (
    !time &&
    isNewer &&
    (isOpened || (await messages?.hasAny(roomId, { after: readUntil, before: firstTimeIn(room) })))
  ) {
    time = await fetchEventTime(state, roomId, receipt);
  }
  if (!time) return false;
  receiptTimes.set(receipt.eventId, time);
  return isNewer;
}
