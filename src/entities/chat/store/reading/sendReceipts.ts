/**
 * Sends read receipts: at most one in 3 seconds for each room, the last one when the page is hidden, and none while it is hidden or
 * unused. Receipts that could not be sent are pending, and sent after the next room refresh.
 */
import { onScopeDispose } from "vue";
import type { MatrixEvent, Room } from "matrix-js-sdk";
import { isNative } from "#shared/native/platform";
import { liveTimelineEvents } from "../clientRoom";
import { clearedAtOf } from "../conversation/clearedHistory";
import { roomOf } from "../rooms/roomMirror";
import type { ChatState } from "../state";
import { joinEventIn, storedReadMarker } from "./readMarker";
import { serverCountOf } from "./unreadCount";

const SEND_INTERVAL_MS = 3000;
const FLUSH_INTERVAL_MS = 5000;
const RETRY_MS = 5000;
/** For so long after the page was hidden, receipts for messages that were read before are still sent. */
const HIDDEN_GRACE_MS = 5000;
const STALE_MS = 30_000;
/** After so long without input, the user may be away although the page is visible. */
export const IDLE_AFTER_MS = 300_000;
/** These events show that the user is at the page, and so does the focus of the window. `useReadTracking` uses them, too. */
export const INPUT_EVENTS = ["pointermove", "pointerdown", "keydown", "wheel", "touchstart"] as const;

export async function sendReceiptSoon(state: ChatState, roomId: string): Promise<void> {
  try {
    const pause = (state.reading.lastReceiptSentAt.get(roomId) ?? 0) + SEND_INTERVAL_MS - Date.now();
    if (pause <= 0 || globalThis.document?.visibilityState === "hidden") await sendPendingReceipt(state, roomId);
    else state.timers.start(`read marker ${roomId}`, pause, () => void sendPendingReceipt(state, roomId));
  } catch (error) {
    console.warn("[chat-store] read marker failed:", error);
  }
}

export function addPendingReceipt({ reading }: ChatState, roomId: string, timestamp: number): void {
  const pending = reading.pendingReceipts.get(roomId) ?? { timestamp: 0, since: Date.now() };
  if (timestamp > Math.max(pending.timestamp, reading.confirmedReceiptTs.get(roomId) ?? 0))
    reading.pendingReceipts.set(roomId, { ...pending, timestamp });
}

/**
 * Sends receipts that a closed page could not send. The server's unread count shows where they are missing, but not in muted rooms:
 * there the read marker is compared with the last receipt.
 */
export function sendMissingReceipts(state: ChatState, rooms: Room[]): void {
  const ownId = state.service.getUserId() ?? "";
  for (const room of rooms) {
    const readUntil = storedReadMarker(state, roomOf(state, room.roomId));
    if (!readUntil) continue;
    const receipt = room.getReadReceiptForUserId(ownId, true);
    const receiptedTime = room.findEventById(receipt?.eventId ?? "")?.getTs();
    const hasNoReceipt = (event: MatrixEvent) =>
      event.getTs() <= readUntil &&
      event.getTs() > (receiptedTime ?? receipt?.data.ts ?? 0) &&
      event.getSender() !== ownId;
    if (!serverCountOf(room) && !liveTimelineEvents(room).some(hasNoReceipt)) continue;
    if (readUntil > (receiptedTime ?? 0)) addPendingReceipt(state, room.roomId, readUntil);
  }
  flushDeferredReceipts(state);
}

/** For a room that was read in another tab, which may be closed before it has sent the receipt. */
export function sendReceiptForOtherTab(state: ChatState, roomId: string): void {
  state.timers.start(`receipt for another tab ${roomId}`, RETRY_MS, () => {
    const room = state.service.getRoom(roomId);
    if (room) sendMissingReceipts(state, [room]);
  });
}

async function sendPendingReceipt(state: ChatState, roomId: string): Promise<void> {
  const { reading, service } = state;
  const pending = reading.pendingReceipts.get(roomId);
  if (!pending || !maySendReceipts(state)) return;
  const event = await findEventAtOrBefore(state, roomId, pending.timestamp);
  const lastReceipt = service.getRoom(roomId)?.getReadReceiptForUserId(service.getUserId() ?? "", true);
  // no event before the read marker is known here, or the server has the receipt already
  if (!event || event.id === lastReceipt?.eventId || event.timestamp <= (reading.confirmedReceiptTs.get(roomId) ?? 0))
    return removePendingReceipt(state, roomId, pending);
  reading.lastReceiptSentAt.set(roomId, Date.now());
  if (!(await service.sendReadReceipt(roomId, event.id))) {
    const pause = Math.max(RETRY_MS, Date.now() - pending.since); // grows with each retry, as the server may refuse it for good
    return state.timers.start(`read marker ${roomId}`, pause, () => void sendPendingReceipt(state, roomId));
  }
  reading.confirmedReceiptTs.set(roomId, Math.max(event.timestamp, reading.confirmedReceiptTs.get(roomId) ?? 0));
  removePendingReceipt(state, roomId, pending);
}

/** Removes a receipt that is no longer needed, unless the user has read on meanwhile. */
function removePendingReceipt({ reading }: ChatState, roomId: string, { timestamp }: { timestamp: number }): void {
  if ((reading.pendingReceipts.get(roomId)?.timestamp ?? 0) <= timestamp) reading.pendingReceipts.delete(roomId);
}

const isPageUsed = ({ reading }: ChatState) => Date.now() - reading.lastUseAt.value < IDLE_AFTER_MS;

/** Whether the page is visible, or was until a moment ago: a user who reads and then locks the phone may not be back soon. */
const isPageSeen = ({ reading }: ChatState) =>
  document.visibilityState === "visible" || Date.now() - reading.hiddenAt.value < HIDDEN_GRACE_MS;

/** A chat may be open on a page that nobody looks at. So receipts are sent only after some input. */
const maySendReceipts = (state: ChatState) =>
  isNative || typeof document === "undefined" || (isPageSeen(state) && isPageUsed(state));

/**
 * The newest event of the server up to a time, and never a later one, which may be unread. Some events are only in the database,
 * others only in the client.
 */
async function findEventAtOrBefore(state: ChatState, roomId: string, timestamp: number) {
  const kit = state.chatDbKitRef.value;
  await kit?.eventWriter.flushWriteBuffer();
  const rows = (await kit?.messages.getMessages(roomId, 20, timestamp + 1, clearedAtOf(state, roomId))) ?? [];
  const known = [
    ...rows.map((row) => ({ id: row.eventId ?? "", timestamp: row.timestamp })),
    ...clientEvents(state, roomId).map((event) => ({ id: event.getId() ?? "", timestamp: event.getTs() })),
  ];
  const read = known
    .filter((event) => event.id.startsWith("$") && event.timestamp <= timestamp)
    .sort((a, b) => a.timestamp - b.timestamp)
    .at(-1);
  const room = state.service.getRoom(roomId);
  const joinEvent = room && joinEventIn(state, room);
  if (!read || !joinEvent || read.timestamp >= joinEvent.getTs()) return read;
  // else the server would count the invitation as unread for ever, since it came after the last read message
  const isAllRead = !(await kit?.messages.countInboundAfter(roomId, timestamp, state.accountAddress.value));
  return isAllRead ? { id: joinEvent.getId()!, timestamp: joinEvent.getTs() } : read;
}

function clientEvents(state: ChatState, roomId: string): MatrixEvent[] {
  const room = state.service.getRoom(roomId);
  return room ? liveTimelineEvents(room) : [];
}

/** Sends the pending receipts. */
export function flushDeferredReceipts(state: ChatState): void {
  if (!state.reading.pendingReceipts.size || !maySendReceipts(state)) return;
  const pause = state.reading.lastReceiptFlushAt.value + FLUSH_INTERVAL_MS - Date.now();
  if (pause > 0) return state.timers.start("read markers", pause, () => flushDeferredReceipts(state));
  state.reading.lastReceiptFlushAt.value = Date.now();
  for (const [roomId, { since }] of state.reading.pendingReceipts) {
    const age = Date.now() - since;
    if (age > STALE_MS)
      console.warn(`[chat-store] stale read receipt for room ${roomId} — pending for ${Math.round(age / 1000)}s`);
    sendPendingReceipt(state, roomId).catch((error: unknown) =>
      console.warn("[chat-store] sendReadReceipt error:", error),
    );
  }
}

/** Sends the pending receipts when the user comes back to the page, or uses it for the first time. */
export function watchPageUse(state: ChatState): void {
  if (typeof document === "undefined") return;
  const flush = () => {
    state.reading.lastReceiptFlushAt.value = 0;
    flushDeferredReceipts(state);
  };
  const noteUse = () => {
    const wasUsed = isPageUsed(state);
    state.reading.lastUseAt.value = Date.now();
    if (!wasUsed) flush();
  };
  if (navigator.userActivation?.hasBeenActive ?? true) state.reading.lastUseAt.value = Date.now();
  const listening = new AbortController();
  const { signal } = listening;
  const noteVisibility = () => {
    if (document.visibilityState === "hidden") state.reading.hiddenAt.value = Date.now();
    flush();
  };
  document.addEventListener("visibilitychange", noteVisibility, { signal });
  addEventListener("focus", noteUse, { signal });
  for (const type of INPUT_EVENTS) document.addEventListener(type, noteUse, { signal, passive: true, capture: true });
  onScopeDispose(() => listening.abort());
}
