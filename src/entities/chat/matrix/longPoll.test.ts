import { afterEach, expect, it, vi } from "vitest";
import { LongPoll } from "./longPoll";

afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

it("gives up a server that stays silent past the time that it may wait", async () => {
  vi.useFakeTimers();
  const silent = (_input: unknown, { signal }: RequestInit) =>
    new Promise((_, reject) => signal!.addEventListener("abort", () => reject(signal!.reason)));
  vi.stubGlobal("fetch", silent);
  const failure = vi.fn();
  const asking = new LongPoll().fetch("http://server/sync?since=s5&timeout=60000").catch(failure);
  await vi.advanceTimersByTimeAsync(70_000);
  expect(failure).not.toHaveBeenCalled();
  await vi.advanceTimersByTimeAsync(10_000);
  await asking;
  expect(failure).toHaveBeenCalled();
});
