/**
 * Tells the home server what was read: at most every 3 seconds for each room, and as soon as the page is hidden; but not while it
 * is hidden or unused. What the server does not know yet is told again after the next room refresh.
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
/** So long after the page was hidden, the server hears of what was read before. */
const HIDDEN_GRACE_MS = 5000;
const STALE_MS = 30_000;
/** After so long without a sign nobody may be there, though the page is in front. */
const IDLE_AFTER_MS = 300_000;
const INPUT_EVENTS = ["pointermove", "pointerdown", "keydown", "wheel", "touchstart"];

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
 * What was read while the home server was away, and the page closed since, is still unread there. In muted rooms it counts
 * nothing, but the other devices and the writers wait for word.
 */
export function sendMissingReceipts(state: ChatState, rooms: Room[]): void {
  const ownId = state.service.getUserId() ?? "";
  for (const room of rooms) {
    const readUntil = storedReadMarker(state, roomOf(state, room.roomId));
    if (!readUntil) continue;
    const receipt = room.getReadReceiptForUserId(ownId, true);
    const told = room.findEventById(receipt?.eventId ?? "")?.getTs();
    const hasNoReceipt = (event: MatrixEvent) =>
      event.getTs() <= readUntil && event.getTs() > (told ?? receipt?.data.ts ?? 0) && event.getSender() !== ownId;
    if (!serverCountOf(room) && !liveTimelineEvents(room).some(hasNoReceipt)) continue;
    if (readUntil > (told ?? 0)) addPendingReceipt(state, room.roomId, readUntil);
  }
  flushDeferredReceipts(state);
}

/** Another tab has read there. It may be closed before it has told the server. */
export function sendReceiptForOtherTab(state: ChatState, roomId: string): void {
  state.timers.start(`untold reading ${roomId}`, RETRY_MS, () => {
    const room = state.service.getRoom(roomId);
    if (room) sendMissingReceipts(state, [room]);
  });
}

async function sendPendingReceipt(state: ChatState, roomId: string): Promise<void> {
  const { reading, service } = state;
  const pending = reading.pendingReceipts.get(roomId);
  if (!pending || !maySendReceipts(state)) return;
  const event = await findEventAtOrBefore(state, roomId, pending.timestamp);
  const told = service.getRoom(roomId)?.getReadReceiptForUserId(service.getUserId() ?? "", true);
  // this device has nothing of what was read, or the server knows of it already
  if (!event || event.id === told?.eventId || event.timestamp <= (reading.confirmedReceiptTs.get(roomId) ?? 0))
    return removePendingReceipt(state, roomId, pending);
  reading.lastReceiptSentAt.set(roomId, Date.now());
  if (!(await service.sendReadReceipt(roomId, event.id))) {
    const pause = Math.max(RETRY_MS, Date.now() - pending.since); // longer each time: it may be refused for good
    return state.timers.start(`read marker ${roomId}`, pause, () => void sendPendingReceipt(state, roomId));
  }
  reading.confirmedReceiptTs.set(roomId, Math.max(event.timestamp, reading.confirmedReceiptTs.get(roomId) ?? 0));
  removePendingReceipt(state, roomId, pending);
}

/** More may have been read meanwhile. */
function removePendingReceipt({ reading }: ChatState, roomId: string, { timestamp }: { timestamp: number }): void {
  if ((reading.pendingReceipts.get(roomId)?.timestamp ?? 0) <= timestamp) reading.pendingReceipts.delete(roomId);
}

const isPageUsed = ({ reading }: ChatState) => Date.now() - reading.lastUseAt.value < IDLE_AFTER_MS;

/** Somebody may read here, or has read a moment ago: whoever locks the phone after an answer won't be back soon. */
const isPageSeen = ({ reading }: ChatState) =>
  document.visibilityState === "visible" || Date.now() - reading.hiddenAt.value < HIDDEN_GRACE_MS;

/** Only a page that is used tells what was read: a link that leads into an open chat tells nobody who has come. */
const maySendReceipts = (state: ChatState) =>
  isNative || typeof document === "undefined" || (isPageSeen(state) && isPageUsed(state));

/**
 * The newest event that the server knows up to a time; never a newer one, which may be unread. Some are in the database only,
 * and those from before the first start in the client only.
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
  const arrival = room && joinEventIn(state, room);
  if (!read || !arrival || read.timestamp >= arrival.getTs()) return read;
  // The server would count the invitation as unread for ever, since it came after what is told of.
  const isAllRead = !(await kit?.messages.countInboundAfter(roomId, timestamp, state.accountAddress.value));
  return isAllRead ? { id: arrival.getId()!, timestamp: arrival.getTs() } : read;
}

function clientEvents(state: ChatState, roomId: string): MatrixEvent[] {
  const room = state.service.getRoom(roomId);
  return room ? liveTimelineEvents(room) : [];
}

/** Tells the server what it could not be told before. */
export function flushDeferredReceipts(state: ChatState): void {
  if (!state.reading.pendingReceipts.size || !maySendReceipts(state)) return;
  const pause = state.reading.lastReceiptFlushAt.value + FLUSH_INTERVAL_MS - Date.now();
  if (pause > 0) return state.timers.start("read markers", pause, () => flushDeferredReceipts(state));
  state.reading.lastReceiptFlushAt.value = Date.now();
  for (const [roomId, { since }] of state.reading.pendingReceipts) {
    const age = Date.now() - since;
    if (age > STALE_MS)
      console.warn(`[chat-store] stale read receipt for room ${roomId} — pending for ${Math.round(age / 1000)}s`);
    sendPendingReceipt(state, roomId).catch((error: unknown) => console.warn("[chat-store] sendReadReceipt error:", error));
  }
}

/** Tells what has waited for the user to come back, or to do something here at all. */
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
  addEventListener("focus", noteUse, { signal }); // they have come back to the window
  for (const sign of INPUT_EVENTS) document.addEventListener(sign, noteUse, { signal, passive: true, capture: true });
  onScopeDispose(() => listening.abort());
}
