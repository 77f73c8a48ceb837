import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { effectScope } from "vue";
import { useTyping } from "./useTyping";

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

test("a room hears of typing every three seconds, and once of its end", () => {
  const start = Date.now();
  const told: unknown[] = [];
  const setTyping = async (roomId: string, isTyping: boolean) => void told.push([Date.now() - start, roomId, isTyping]);
  const scope = effectScope();
  const { noteTyping, stopTyping } = scope.run(() => useTyping({ setTyping }))!;
  for (const pause of [0, 1000, 2500]) {
    vi.advanceTimersByTime(pause);
    noteTyping("!a");
  }
  vi.advanceTimersByTime(10_000);
  expect(told.splice(0)).toEqual([
    [0, "!a", true],
    [3500, "!a", true],
    [6500, "!a", false],
  ]);
  stopTyping();
  noteTyping("!b");
  scope.stop();
  expect(told.map((one) => (one as unknown[]).slice(1))).toEqual([
    ["!b", true],
    ["!b", false],
  ]);
});
