/** What others have read of the user's messages, and what the user has read on another device. */
import type { MatrixEvent, Room } from "matrix-js-sdk";
import { liveTimelineEvents, membersOf } from "../clientRoom";
import type { ChatState } from "../state";
import { isCountedHere, serverCountOf, setUnreadCount, unreadCountOf } from "../rooms/unreadCounts";
import { commitInboundRead } from "./readMarkers";
import { newestReceiptOf, tellsReading, type Receipt } from "./signsOfReading";
import { recountUnread } from "./unreadMessages";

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
    const all = receiptsIn(event.getContent<ReceiptContent>());
    const receipts = all.filter((receipt) => tellsReading(room, receipt));
    const isOwn = ({ userId }: Receipt) => state.service.isMe(userId);
    const own = receipts.filter(isOwn);
    await takePeerReceipts(state, room, receipts);
    if (own.length) await takeOwnReceipt(state, room, own);
    else if (all.some(isOwn)) await settleCalls(state, room);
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

/** Where nothing is unread but calls that the user has attended to, the server need not count them any longer. */
async function settleCalls(state: ChatState, room: Room): Promise<void> {
  if (isCountedHere(state, room.roomId) || !serverCountOf(room) || unreadCountOf(state, room)) return;
  await commitInboundRead(state, room.roomId, liveTimelineEvents(room).at(-1)?.getTs() ?? 0);
}

/** Of a large group's members only those who read last can have read furthest. */
const NEWEST_READERS = 20;

/** Receipts from before the start reach nobody as events, but the client knows them. */
export async function applyExistingReceipts(state: ChatState, room: Room): Promise<void> {
  const receipts = membersOf(room).all.flatMap(({ userId }) => newestReceiptOf(room, userId) ?? []);
  receipts.sort((a, b) => b.readAt - a.readAt);
  await takePeerReceipts(state, room, receipts.slice(0, NEWEST_READERS));
}
