/** What others have read of the user's messages, and what the user has read on another device. */
import type { MatrixEvent, Room } from "matrix-js-sdk";
import { liveTimelineEvents, membersOf } from "../clientRoom";
import type { ChatState } from "../state";
import { recountUnread, serverCountOf } from "../rooms/unreadCounts";
import { commitInboundRead } from "./readMarkers";
import { newestReceiptOf, tellsReading, type Receipt } from "./signsOfReading";

type ReceiptContent = Record<string, { "m.read"?: Record<string, { ts?: number }> }>;

const receiptsIn = (content: ReceiptContent): Receipt[] =>
  Object.entries(content).flatMap(([eventId, { "m.read": readers = {} }]) =>
    Object.entries(readers).map(([userId, { ts }]) => ({ eventId, userId, readAt: Number(ts) || 0 })),
  );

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
    const receipts = receiptsIn(event.getContent<ReceiptContent>());
    await takePeerReceipts(
      state,
      room,
      receipts.filter((receipt) => tellsReading(room, receipt)),
    );
    if (receipts.some(({ userId }) => state.service.isMe(userId))) await takeOwnReceipt(state, room);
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

/** Where nothing is unread, as after a call that the user has taken, the server need not count on. */
async function takeOwnReceipt(state: ChatState, room: Room): Promise<void> {
  const newest = liveTimelineEvents(room).at(-1)?.getTs() ?? 0;
  const unread = await recountUnread(state, room.roomId);
  if (unread === 0 && serverCountOf(room)) await commitInboundRead(state, room.roomId, newest);
}

/** Of a large group's members only those who read last can have read furthest. */
const NEWEST_READERS = 20;

/** Receipts from before the start reach nobody as events, but the client knows them. */
export async function applyExistingReceipts(state: ChatState, room: Room): Promise<void> {
  const receipts = membersOf(room).all.flatMap(({ userId }) => newestReceiptOf(room, userId) ?? []);
  receipts.sort((a, b) => b.readAt - a.readAt);
  await takePeerReceipts(state, room, receipts.slice(0, NEWEST_READERS));
}
