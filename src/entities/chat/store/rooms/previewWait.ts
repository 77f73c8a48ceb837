/** A room whose last message has no preview yet shows as loading, for a few seconds at most. */
import { triggerRef } from "vue";
import type { ChatState } from "../state";

const LONGEST_WAIT_MS = 7000;

const timerOf = (roomId: string) => `preview wait ${roomId}`;

export function stopPreviewWait(state: ChatState, roomId: string): void {
  state.timers.clear(timerOf(roomId));
  if (state.loadingRooms.value.delete(roomId)) triggerRef(state.loadingRooms);
}

export function startPreviewWait(state: ChatState, roomId: string): void {
  if (state.loadingRooms.value.has(roomId) || state.storedRoomMap.value.get(roomId)?.lastMessagePreview) return;
  state.loadingRooms.value.add(roomId);
  triggerRef(state.loadingRooms);
  state.timers.start(timerOf(roomId), LONGEST_WAIT_MS, () => stopPreviewWait(state, roomId));
}

/** After the first room list: waits for every room that has a last message without preview. */
export function waitForPreviews(state: ChatState): void {
  for (const row of state.storedRoomMap.value.values())
    if (row.membership === "join" && row.lastMessageEventId) startPreviewWait(state, row.id);
}
