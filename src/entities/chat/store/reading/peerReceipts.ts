/** What others have read of the user's messages, and what the user has read on another device. */
import type { MatrixEvent, Room } from "matrix-js-sdk";
import { membersOf, rawEventOf } from "../clientRoom";
import { changesAnotherMessage } from "../events/changedMessages";
import type { ChatState } from "../state";
import { isCountedHere, setUnreadCount, unreadCountOf } from "../rooms/unreadCounts";
import { recountUnread } from "./unreadMessages";

interface Receipt {
  eventId: string;
  userId: string;
  /** When it was read, which may be after newer messages; stands in for the time of an event that nobody knows. */
  readAt: number;
}

type ReceiptContent = Record<string, { "m.read"?: Record<string, { ts?: number }> }>;

const receiptsIn = (content: ReceiptContent): Receipt[] =>
  Object.entries(content).flatMap(([eventId, { "m.read": readers = {} }]) =>
    Object.entries(readers).map(([userId, { ts }]) => ({ eventId, userId, readAt: Number(ts) || 0 })),
  );

/**
 * The client takes everything that somebody sends for a sign that they have read. Who writes has; who changes their name, or
 * joins with another device, has not, and who reacts to a message may not have come to the next ones.
 */
function tellsReading(room: Room, { eventId, userId, readAt }: Receipt): boolean {
  const event = room.findEventById(eventId);
  const isNoMessage = !!event && (event.isState() || changesAnotherMessage(rawEventOf(event)));
  return !isNoMessage || event.getSender() !== userId || event.getTs() !== readAt;
}

/** The time of the newest event that any of these receipts names. */
async function readUpTo(state: ChatState, room: Room, receipts: Receipt[]): Promise<number> {
  const rows = await state.chatDbKitRef.value?.messages.getByEventIds([...new Set(receipts.map((one) => one.eventId))]);
  const times = new Map(rows?.map(({ eventId, timestamp }) => [eventId, timestamp]));
  const timeOf = ({ eventId, readAt }: Receipt) => times.get(eventId) ?? room.findEventById(eventId)?.getTs() ?? readAt;
  return Math.max(0, ...receipts.map(timeOf));
}

/** Never fails. Times only move forwards, so old receipts do no harm. */
export async function handleReceiptEvent(state: ChatState, event: MatrixEvent, room: Room): Promise<void> {
  try {
    const receipts = receiptsIn(event.getContent<ReceiptContent>()).filter((receipt) => tellsReading(room, receipt));
    const own = receipts.filter(({ userId }) => state.service.isMe(userId));
    await takePeerReceipts(state, room, receipts);
    if (own.length) await takeOwnReceipt(state, room, own);
  } catch (error) {
    console.error("[chat-store] handleReceiptEvent error:", error);
  }
}

async function takePeerReceipts(state: ChatState, room: Room, receipts: Receipt[]): Promise<void> {
  const kit = state.chatDbKitRef.value;
  const peers = receipts.filter(({ userId }) => !state.service.isMe(userId));
  if (!peers.length) return;
  // in one step: meanwhile a message may get its time at the server, and takes the marker with it
  await kit?.db.changeMessages(async () => {
    await kit.rooms.updateOutboundWatermark(room.roomId, await readUpTo(state, room, peers));
  });
}

async function takeOwnReceipt(state: ChatState, room: Room, receipts: Receipt[]): Promise<void> {
  const { roomId } = room;
  const kit = state.chatDbKitRef.value;
  await kit?.eventWriter.flushWriteBuffer(); // what is counted already may not be stored yet
  const timestamp = await readUpTo(state, room, receipts);
  const isNews = await kit?.rooms.markAsRead(roomId, timestamp);
  // Some may have been left unread there. No news can bring another count, too: who has answered has read, and the server
  // counts on until it is told so.
  if (!isCountedHere(state, roomId))
    return setUnreadCount(state, roomId, unreadCountOf(state, room), "read on another device");
  if (isNews) await recountUnread(state, roomId);
}

/** Of a large group's members only those who read last can have read furthest. */
const NEWEST_READERS = 20;

/** Receipts from before the start reach nobody as events, but the client knows them. */
export async function applyExistingReceipts(state: ChatState, room: Room): Promise<void> {
  const receiptOf = (userId: string, isTold: boolean) => {
    const receipt = room.getReadReceiptForUserId(userId, isTold);
    return receipt ? [{ userId, eventId: receipt.eventId, readAt: receipt.data.ts }] : [];
  };
  const receipts = membersOf(room).all.flatMap(({ userId }) => {
    const newest = receiptOf(userId, false);
    return newest.every((receipt) => tellsReading(room, receipt)) ? newest : receiptOf(userId, true);
  });
  receipts.sort((a, b) => b.readAt - a.readAt);
  await takePeerReceipts(state, room, receipts.slice(0, NEWEST_READERS));
}
