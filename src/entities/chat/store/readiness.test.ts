import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { effectScope } from "vue";
import type { DisplayRoom } from "#entities/chat/types";
import { listenToClient } from "./events/listenToClient";
import { isListConfirmedEmpty, markRoomsReady, startInitialSyncWatch, watchEmptyList } from "./readiness";
import { getMatrixClientService } from "#entities/chat/matrix/index";
import { createChatState, type ChatState } from "./state";

const newState = () =>
  createChatState(
    { getUser: () => undefined, hasNoProfile: () => false, enqueueProfiles: () => {} },
    getMatrixClientService(),
  );
let state: ChatState;

beforeEach(() => {
  vi.useFakeTimers();
  state = newState();
  effectScope().run(() => watchEmptyList(state));
  startInitialSyncWatch(state);
});
afterEach(() => {
  vi.useRealTimers();
});

it("continues the start after 8 seconds, but doesn't confirm an empty list before it is loaded", () => {
  vi.advanceTimersByTime(8000);
  expect([state.initialSyncStatus.value, state.roomsInitialized.value]).toEqual(["degraded", true]);
  vi.advanceTimersByTime(60_000);
  expect(isListConfirmedEmpty(state)).toBe(false);
  expect(markRoomsReady(state)).toBe(true);
  state.syncState.value = "SYNCING";
  expect(isListConfirmedEmpty(state)).toBe(true);
  state.syncState.value = "ERROR";
  expect(isListConfirmedEmpty(state)).toBe(true);
});

it("confirms an empty list 3 seconds after the client is prepared", () => {
  markRoomsReady(state);
  state.syncState.value = "PREPARED";
  vi.advanceTimersByTime(2999);
  expect(isListConfirmedEmpty(state)).toBe(false);
  vi.advanceTimersByTime(1);
  expect(isListConfirmedEmpty(state)).toBe(true);
  state.rooms.sortedRooms.value = [{ id: "!1" } as DisplayRoom];
  state.rooms.sortedRooms.value = [];
  expect(isListConfirmedEmpty(state)).toBe(false);
});

it("is up to date with the first response after a broken connection", () => {
  const setHandlers = vi.spyOn(state.service, "setHandlers");
  listenToClient(state);
  const { onSync } = setHandlers.mock.lastCall![0];
  for (const syncState of ["RECONNECTING", "SYNCING"] as const) onSync!(syncState);
  expect([state.syncState.value, state.rooms.isFullRefreshDue.value]).toEqual(["SYNCING", true]);
});
