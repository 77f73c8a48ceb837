import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { SyncWatchdog } from "./syncWatchdog";
import type { SyncStateName } from "./types";

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

function watch() {
  const network = { online: true };
  const onFailover = vi.fn();
  const watchdog = new SyncWatchdog({ onFailover, isOnline: () => network.online });
  const tell = (...states: SyncStateName[]) => states.forEach((state) => watchdog.notifySync(state));
  return { network, onFailover, watchdog, tell };
}

it("asks for another server after four errors in a row", () => {
  const { onFailover, tell } = watch();
  tell("ERROR", "ERROR", "ERROR", "SYNCING", "ERROR", "ERROR", "ERROR");
  expect(onFailover).not.toHaveBeenCalled();
  tell("ERROR", "ERROR");
  expect(onFailover).toHaveBeenCalledOnce();
});

it("asks for another server when nothing succeeds for 45 s, but never while offline", () => {
  const { network, onFailover, tell } = watch();
  tell("RECONNECTING");
  vi.advanceTimersByTime(30_000);
  network.online = false;
  tell("ERROR", "ERROR", "ERROR", "ERROR");
  vi.advanceTimersByTime(60_000);
  expect(onFailover).not.toHaveBeenCalled();
  network.online = true;
  tell("ERROR");
  expect(onFailover).toHaveBeenCalledOnce();
});

it("tries a postponed failover again, and gives up after four without success", () => {
  const { onFailover, watchdog, tell } = watch();
  tell("RECONNECTING");
  vi.advanceTimersByTime(45_000);
  watchdog.deferFailover();
  vi.advanceTimersByTime(45_000);
  expect(onFailover).toHaveBeenCalledTimes(2);
  for (let i = 0; i < 5; i++) {
    watchdog.reset();
    tell("ERROR", "ERROR", "ERROR", "ERROR");
  }
  expect(onFailover).toHaveBeenCalledTimes(5);
  tell("SYNCING", "ERROR", "ERROR", "ERROR", "ERROR");
  expect(onFailover).toHaveBeenCalledTimes(6);
});
