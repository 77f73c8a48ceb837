import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { SyncWatchdog } from "./syncWatchdog";
import type { SyncStateName } from "./types";

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

function watch() {
  const network = { online: true };
  const onFailover = vi.fn();
  const watchdog = new SyncWatchdog({ onFailover, isOnline: () => network.online });
  const notify = (...states: SyncStateName[]) => states.forEach((state) => watchdog.notifySync(state));
  return { network, onFailover, watchdog, notify };
}

it("requests a failover after four errors in a row", () => {
  const { onFailover, notify } = watch();
  notify("ERROR", "ERROR", "ERROR", "SYNCING", "ERROR", "ERROR", "ERROR");
  expect(onFailover).not.toHaveBeenCalled();
  notify("ERROR", "ERROR");
  expect(onFailover).toHaveBeenCalledOnce();
});

it("requests a failover when no sync succeeds for 45 s, but never while offline", () => {
  const { network, onFailover, notify } = watch();
  notify("RECONNECTING");
  vi.advanceTimersByTime(30_000);
  network.online = false;
  notify("ERROR", "ERROR", "ERROR", "ERROR");
  vi.advanceTimersByTime(60_000);
  expect(onFailover).not.toHaveBeenCalled();
  network.online = true;
  notify("ERROR");
  expect(onFailover).toHaveBeenCalledOnce();
});

it("retries a postponed failover, and stops after four without success", () => {
  const { onFailover, watchdog, notify } = watch();
  notify("RECONNECTING");
  vi.advanceTimersByTime(45_000);
  watchdog.deferFailover();
  vi.advanceTimersByTime(45_000);
  expect(onFailover).toHaveBeenCalledTimes(2);
  for (let i = 0; i < 5; i++) {
    watchdog.reset();
    notify("ERROR", "ERROR", "ERROR", "ERROR");
  }
  expect(onFailover).toHaveBeenCalledTimes(5);
  notify("SYNCING", "ERROR", "ERROR", "ERROR", "ERROR");
  expect(onFailover).toHaveBeenCalledTimes(6);
});
