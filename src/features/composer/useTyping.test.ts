import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { effectScope } from "vue";
import { useTyping } from "./useTyping";

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

test("reports typing every three seconds, and its end once", () => {
  const start = Date.now();
  const sent: unknown[] = [];
  const setTyping = async (roomId: string, isTyping: boolean) => void sent.push([Date.now() - start, roomId, isTyping]);
  const scope = effectScope();
  const { reportTyping, stopTyping } = scope.run(() => useTyping({ setTyping }))!;
  for (const pause of [0, 1000, 2500]) {
    vi.advanceTimersByTime(pause);
    reportTyping("!a");
  }
  vi.advanceTimersByTime(10_000);
  expect(sent.splice(0)).toEqual([
    [0, "!a", true],
    [3500, "!a", true],
    [6500, "!a", false],
  ]);
  stopTyping();
  reportTyping("!b");
  scope.stop();
  expect(sent.map((one) => (one as unknown[]).slice(1))).toEqual([
    ["!b", true],
    ["!b", false],
  ]);
});
