/** Tracks whether the first room list is there, and whether an empty list is really empty. */
import { until } from "@vueuse/core";
import { watch } from "vue";
import { markAppReady } from "#shared/lib/loading/appReady";
import { forgetTyping } from "./people/typing";
import type { ChatState } from "./state";

const DEGRADED_AFTER_MS = 8000;
const EMPTY_AFTER_MS = 3000;

/** After 8 seconds without a room list, the start continues without it. */
export function startInitialSyncWatch(state: ChatState): void {
  if (state.initialSyncStatus.value === "ready") return;
  state.timers.start("degraded start", DEGRADED_AFTER_MS, () => {
    state.initialSyncStatus.value = "degraded";
    state.roomsInitialized.value = true;
    markAppReady();
  });
}

/** Called when a room list was built. Returns whether it was the first one. */
export function markRoomsReady(state: ChatState): boolean {
  const isFirst = state.initialSyncStatus.value !== "ready";
  state.timers.clear("degraded start");
  state.initialSyncStatus.value = "ready";
  state.roomsInitialized.value = true;
  markAppReady();
  return isFirst;
}

export function setSyncState(state: ChatState, syncState: string): void {
  state.syncState.value = syncState;
  if (syncState === "ERROR" || syncState === "RECONNECTING") forgetTyping(state);
}

export const isListConfirmedEmpty = (state: ChatState): boolean =>
  !state.rooms.sortedRooms.value.length && state.emptyListConfirmed.value;

/**
 * Confirms that the list is empty when the client is up to date, or when it is prepared and has no room after 3 seconds. A
 * lost connection doesn't change this.
 */
export function watchEmptyList(state: ChatState): void {
  const confirm = () => void (state.emptyListConfirmed.value = true);
  watch(
    () => ({
      isEmpty: !state.rooms.sortedRooms.value.length,
      syncState: state.initialSyncStatus.value === "ready" ? state.syncState.value : null,
    }),
    ({ isEmpty, syncState }) => {
      if (!isEmpty) state.emptyListConfirmed.value = false;
      if (!isEmpty || syncState !== "PREPARED") state.timers.clear("empty list");
      else if (!state.timers.isRunning("empty list")) state.timers.start("empty list", EMPTY_AFTER_MS, confirm);
      if (isEmpty && syncState === "SYNCING") confirm();
    },
    { flush: "sync" },
  );
}

/** Resolves once the stored rooms are drawn. Work that keeps the page busy waits for this. */
export async function whenRoomsShown(state: ChatState): Promise<void> {
  await until(state.rooms.storedRoomsReady).toBe(true);
  // the second frame begins when the first one is on the screen
  for (let frame = 0; frame < 2; frame++) await new Promise((resolve) => requestAnimationFrame(resolve));
}
