import { createPinia, setActivePinia } from "pinia";
import { afterAll, afterEach, beforeAll, beforeEach, expect, test, vi } from "vitest";
import { effectScope } from "vue";
import { reportSyncState, useSyncStatus } from "./syncStatus";

setActivePinia(createPinia());
const firstScreen = effectScope();
const { displayStatus } = firstScreen.run(useSyncStatus)!;
firstScreen.stop(); // it is closed, and the others go on

beforeAll(() => void vi.useFakeTimers());
beforeEach(() => void play("PREPARED 5000")); // the page has one status; each story begins with a healthy one
afterEach(() => void vi.restoreAllMocks());
afterAll(() => void vi.useRealTimers());

/** "PREPARED 100 SYNCING": states of the client, and milliseconds between them. Gives what showed after each. */
function play(story: string): string[] {
  return story.split(" ").map((step) => {
    if (Number(step)) vi.advanceTimersByTime(Number(step));
    else reportSyncState(step);
    vi.advanceTimersByTime(1);
    return displayStatus.value;
  });
}

test.each([
  ["a healthy client shows nothing", "PREPARED 9000 SYNCING 60000 SYNCING", "idle idle idle idle idle"],
  ["nor does a short hiccup", "PREPARED RECONNECTING 1400 CATCHUP SYNCING 5000", "idle idle idle idle idle idle"],
  ["a failure shows at once, and not for a blink only", "ERROR 100 SYNCING 400 200", "error error error error idle"],
  ["one problem follows the other", "ERROR RECONNECTING CATCHUP", "error connecting catching_up"],
  ["a failure stays until it ends", "ERROR 300000", "error error"],
  ["a client that went silent is not updating for ever", "CATCHUP 2000 30000", "idle catching_up idle"],
])("%s", (_what, story, display) => {
  expect(play(story).join(" ")).toBe(display);
});

test("without network it says so, whatever the client reports", () => {
  const online = vi.spyOn(navigator, "onLine", "get").mockReturnValue(false);
  dispatchEvent(new Event("offline"));
  expect(play("SYNCING 300000")).toEqual(["offline", "offline"]);
  online.mockReturnValue(true);
  dispatchEvent(new Event("online"));
  expect(play("1 SYNCING 1000")).toEqual(["connecting", expect.anything(), "idle"]);
});
