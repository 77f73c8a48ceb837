import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { IceWatchdog } from "./iceWatchdog";

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

/** States by the second in which they begin, then the seconds of the restarts and of the report within a minute. */
test.each<[string, Record<number, RTCIceConnectionState>, number[], number[]]>([
  ["recovers by itself", { 0: "disconnected", 9: "connected" }, [], []],
  ["recovers after a restart", { 0: "disconnected", 15: "connected" }, [10], []],
  ["is still checking candidates", { 0: "disconnected", 11: "checking" }, [10], []],
  ["stays disconnected", { 0: "disconnected" }, [10], [30]],
  ["fails", { 0: "failed" }, [0], [20]],
  ["fails repeatedly", { 0: "failed", 5: "checking", 10: "failed" }, [0, 10], [20]],
])("a connection that %s", (_, states, restartedAt, deadAt) => {
  const restarts: number[] = [];
  const ends: number[] = [];
  let second = 0;
  const connection = {
    iceConnectionState: "connected" as RTCIceConnectionState,
    restartIce: () => void restarts.push(second),
  };
  const watchdog = new IceWatchdog(connection, () => void ends.push(second));
  for (; second <= 60; second++) {
    if (second) vi.advanceTimersByTime(1000);
    if (!states[second]) continue;
    connection.iceConnectionState = states[second];
    watchdog.onStateChange(states[second]);
  }
  expect([restarts, ends]).toEqual([restartedAt, deadAt]);
});
