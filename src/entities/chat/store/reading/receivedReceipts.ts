/** Handles the receipts that arrive: those of others for the user's messages, and those of the user's other devices. */
import type { MatrixEvent, Room } from "matrix-js-sdk";
import { clampToNow } from "#entities/chat/matrix/index";
import { liveTimelineEvents, membersOf, newestTimeIn } from "../clientRoom";
import { closeNotification } from "../events/notifyNewMessage";
import type { ChatState } from "../state";
import { roomOf } from "../rooms/roomMirror";
import { recountUnread } from "./recountUnread";
import { serverCountOf } from "./unreadCount";
import { commitInboundRead } from "./moveReadMarker";

const BATCH_MS = 100;
const RETRY_MS = 3000;

interface Receipt {
  eventId: string;
  userId: string;
  /** Time of the receipt. Used for events whose own time is unknown. */
  readAt: number;
}

type ReceiptContent = Record<string, { "m.read"?: Record<string, { ts?: number }> }>;

const receiptsIn = (content: ReceiptContent): Receipt[] =>
  Object.entries(content).flatMap(([eventId, { "m.read": readers = {} }]) =>
    Object.entries(readers).map(([userId, { ts }]) => ({ eventId, userId, readAt: Number(ts) || 0 })),
  );

export interface RoomReceipts {
  room: Room;
  receipts: Receipt[];
}

export const handleReceiptEvent = (state: ChatState, event: MatrixEvent, room: Room): void =>
  handleSoon(state, { room, receipts: receiptsIn(event.getContent<ReceiptContent>()) });

/** Handles receipts in batches. The markers only move forward, so old receipts do no harm. */
function handleSoon(state: ChatState, { room, receipts }: RoomReceipts, pause = BATCH_MS): void {
  const { newReceipts } = state.reading;
  const waiting = newReceipts.get(room.roomId)?.receipts ?? [];
  newReceipts.set(room.roomId, { room, receipts: [...waiting, ...receipts] });
  if (!state.timers.isRunning("receipts")) state.timers.start("receipts", pause, () => void handleNewReceipts(state));
}

async function handleNewReceipts(state: ChatState): Promise<void> {
  const received = [...state.reading.newReceipts.values()];
  state.reading.newReceipts.clear();
  try {
    await handlePeerReceipts(state, received);
    for (const { room, receipts } of received)
      if (receipts.some(({ userId }) => state.service.isMe(userId))) await handleOwnReceipt(state, room);
  } catch (error) {
    if (state.closeSignal.aborted) return;
    console.error("[chat-store] receipts not taken:", error);
    for (const one of received) handleSoon(state, one, RETRY_MS); // the disk may have space again
  }
}

/**
 * The Matrix library also creates a receipt for the sender of every event. That proves nothing: a message may have been delayed while
 * others wrote, and people who change their name or take a call have read nothing.
 */
function isRealReceipt(room: Room, { eventId, userId, readAt }: Receipt): boolean {
  const event = room.findEventById(eventId);
  return event?.getSender() !== userId || event.getTs() !== readAt;
}

/** Whether the room may have messages of the user that nobody has read. Most receipts arrive when there are none. */
function hasUnreadOwn(state: ChatState, room: Room): boolean {
  const readUntil = roomOf(state, room.roomId)?.lastReadOutboundTs ?? 0;
  const events = liveTimelineEvents(room);
  const isUnreadOwn = (event: MatrixEvent) => event.getTs() > readUntil && state.service.isMe(event.getSender() ?? "");
  return !events.length || events[0].getTs() > readUntil || events.some(isUnreadOwn);
}

async function handlePeerReceipts(state: ChatState, received: RoomReceipts[]): Promise<void> {
  const kit = state.chatDbKitRef.value;
  const isOfPeer = (room: Room) => (receipt: Receipt) =>
    !state.service.isMe(receipt.userId) && isRealReceipt(room, receipt);
  const peers = received
    .map(({ room, receipts }) => ({ room, receipts: receipts.filter(isOfPeer(room)) }))
    .filter(({ room, receipts }) => receipts.length && hasUnreadOwn(state, room));
  if (!kit || !peers.length) return;
  // only own messages have to be looked up: they may be stored with another time than their event
  const needsLookup = (room: Room, { eventId }: Receipt) => {
    const sender = room.findEventById(eventId)?.getSender();
    return !sender || state.service.isMe(sender);
  };
  const lookedUp = peers.flatMap(({ room, receipts }) => receipts.filter((receipt) => needsLookup(room, receipt)));
  // in one transaction: a message that gets its server time meanwhile moves the marker, too
  await kit.db.changeMessages(async () => {
    const rows = await kit.messages.getOfAnyRoom(lookedUp.map(({ eventId }) => eventId));
    const times = new Map(rows.map(({ roomId, eventId, timestamp }) => [`${roomId} ${eventId}`, timestamp]));
    /** The time of the newest event that any of the room's receipts names. */
    const readUpTo = ({ room, receipts }: RoomReceipts): [string, number] => {
      const timeOf = ({ eventId, readAt }: Receipt) =>
        times.get(`${room.roomId} ${eventId}`) ?? room.findEventById(eventId)?.getTs() ?? clampToNow(readAt);
      return [room.roomId, Math.max(...receipts.map(timeOf))];
    };
    await kit.rooms.advanceOutboundWatermarks(new Map(peers.map(readUpTo)));
  });
}

/**
 * Counts the room's unread messages again. If none is left, as after an answered call, a receipt for the newest event ends the
 * server's count.
 */
async function handleOwnReceipt(state: ChatState, room: Room): Promise<void> {
  const newest = newestTimeIn(room);
  const unread = await recountUnread(state, room.roomId);
  if (unread === 0) closeNotification(room.roomId);
  if (unread === 0 && serverCountOf(room)) await commitInboundRead(state, room.roomId, newest);
}

/** In a large group, only the members who read last can have read furthest. */
const MAX_READERS = 20;

/** For receipts from before the start: the client has them, but reports no event for them. */
export async function applyExistingReceipts(state: ChatState, room: Room): Promise<void> {
  const receipts = membersOf(room).all.flatMap(({ userId }) => {
    const receipt = room.getReadReceiptForUserId(userId, true);
    return receipt ? { userId, eventId: receipt.eventId, readAt: receipt.data.ts } : [];
  });
  receipts.sort((a, b) => b.readAt - a.readAt);
  await handlePeerReceipts(state, [{ room, receipts: receipts.slice(0, MAX_READERS) }]);
}
