import { createPinia, setActivePinia } from "pinia";
import { afterAll, afterEach, beforeAll, beforeEach, expect, test, vi } from "vitest";
import { effectScope } from "vue";
import { reportSyncState, useSyncStatus } from "./syncStatus";

setActivePinia(createPinia());
const firstScreen = effectScope();
const { displayStatus } = firstScreen.run(useSyncStatus)!;
firstScreen.stop(); // the status is still updated after the first component is unmounted

beforeAll(() => void vi.useFakeTimers());
beforeEach(() => void play("PREPARED 5000")); // the page has one status, which each test starts with a connected client
afterEach(() => void vi.restoreAllMocks());
afterAll(() => void vi.useRealTimers());

/** Plays client states and pauses, as in "PREPARED 100 SYNCING". Returns the display status after each. */
function play(steps: string): string[] {
  return steps.split(" ").map((step) => {
    if (Number(step)) vi.advanceTimersByTime(Number(step));
    else reportSyncState(step);
    vi.advanceTimersByTime(1);
    return displayStatus.value;
  });
}

test.each([
  ["shows nothing while the client is connected", "PREPARED 9000 SYNCING 60000 SYNCING", "idle idle idle idle idle"],
  ["ignores a short interruption", "PREPARED RECONNECTING 1400 CATCHUP SYNCING 5000", "idle idle idle idle idle idle"],
  ["shows a failure at once, and for a minimum time", "ERROR 100 SYNCING 400 200", "error error error error idle"],
  ["shows one problem after the other", "ERROR RECONNECTING CATCHUP", "error connecting catching_up"],
  ["shows a failure until it ends", "ERROR 300000", "error error"],
  ['stops showing "updating" when the client no longer reports', "CATCHUP 2000 30000", "idle catching_up idle"],
])("%s", (_name, steps, display) => {
  expect(play(steps).join(" ")).toBe(display);
});

test("shows that the device is offline, whatever the client reports", () => {
  const online = vi.spyOn(navigator, "onLine", "get").mockReturnValue(false);
  dispatchEvent(new Event("offline"));
  expect(play("SYNCING 300000")).toEqual(["offline", "offline"]);
  online.mockReturnValue(true);
  dispatchEvent(new Event("online"));
  expect(play("1 SYNCING 1000")).toEqual(["connecting", expect.anything(), "idle"]);
});

test("hides the banner although a short interruption follows at once", () => {
  play("ERROR 1000");
  reportSyncState("SYNCING");
  vi.advanceTimersToNextTimer();
  expect(displayStatus.value).toBe("up_to_date");
  reportSyncState("RECONNECTING");
  expect(play("SYNCING 5000")).toEqual(["idle", "idle"]);
});
