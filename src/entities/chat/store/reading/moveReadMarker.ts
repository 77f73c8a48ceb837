/**
 * Moves the read marker: all messages of a room up to this time are read. It only moves forward. The open chat moves it to the newest
 * message that was in the viewport, but not past messages that are still to be loaded from the server. "Mark as read" and the button to
 * the newest message mark those, too. `sendReceipts.ts` sends the marker to the home server.
 */
import { cancelRoomNotification } from "#shared/native/pushData";
import { newestTimeIn } from "../clientRoom";
import type { ChatState } from "../state";
import { recountUnread } from "./recountUnread";
import { addPendingReceipt, sendReceiptSoon } from "./sendReceipts";
import { getReadMarker } from "./readMarker";

const BATCH_MS = 100;
const RETRY_MS = 3000;

/** `getReadMarker` returns the new time at once; the database has it a moment later, since the list reports every scroll event. */
export function advanceInboundWatermark(state: ChatState, roomId: string, timestamp: number): void {
  if (timestamp <= getReadMarker(state, roomId)) return;
  state.reading.newMarkers.set(roomId, timestamp);
  storeMarkerSoon(state, roomId, BATCH_MS);
}

function storeMarkerSoon(state: ChatState, roomId: string, delayMs: number): void {
  const timer = `reading ${roomId}`;
  if (!state.timers.isRunning(timer)) state.timers.start(timer, delayMs, () => void storeNewMarker(state, roomId));
}

async function storeNewMarker(state: ChatState, roomId: string): Promise<void> {
  try {
    await storeReadMarker(state, roomId, state.reading.newMarkers.get(roomId)!);
    void sendReceiptSoon(state, roomId);
  } catch (error) {
    console.warn("[chat-store] read marker not stored:", error);
    storeMarkerSoon(state, roomId, RETRY_MS); // the disk may have space again
  }
}

export async function commitInboundRead(state: ChatState, roomId: string, timestamp: number): Promise<void> {
  if (!timestamp) return;
  try {
    await storeReadMarker(state, roomId, timestamp);
    await sendReceiptSoon(state, roomId);
  } catch (error) {
    console.warn("[chat-store] read marker failed:", error);
  }
}

async function storeReadMarker(state: ChatState, roomId: string, timestamp: number): Promise<void> {
  void cancelRoomNotification(roomId);
  await recountUnread(state, roomId, timestamp);
  addPendingReceipt(state, roomId, timestamp);
}

/** For the menu of the room list, and the button to the newest message. */
export async function markRoomAsRead(state: ChatState, roomId: string): Promise<void> {
  const pushed = [...(state.reading.pushedEvents.get(roomId) ?? [])].at(-1);
  state.reading.pushedEvents.delete(roomId);
  const received = newestTimeIn(state.service.getRoom(roomId));
  advanceInboundWatermark(state, roomId, received);
  if (pushed) void state.service.sendReadReceipt(roomId, pushed); // its time is unknown until the sync has it
  // without own messages, which may have the time of a clock that is ahead
  const stored = (await state.chatDbKitRef.value?.messages.getLastTimeOfOthers(roomId).catch(() => 0)) ?? 0;
  const newest = Math.max(stored, received);
  await commitInboundRead(state, roomId, newest);
}
