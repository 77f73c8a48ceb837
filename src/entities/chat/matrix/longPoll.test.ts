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

it("takes a wait that a proxy has cut off for one without news, and a lost connection for what it is", async () => {
  vi.useFakeTimers();
  const cutAfter = (ms: number) => () =>
    new Promise((_, reject) => void setTimeout(() => reject(new TypeError("Failed to fetch")), ms));
  const ask = () => new LongPoll().fetch("http://server/sync?since=s5&timeout=60000").catch(String);
  vi.stubGlobal("fetch", cutAfter(60_000));
  const [cut] = [ask(), await vi.advanceTimersByTimeAsync(60_000)];
  expect(await ((await cut) as Response).json()).toEqual({ next_batch: "s5" });
  vi.stubGlobal("fetch", cutAfter(100));
  const [lost] = [ask(), await vi.advanceTimersByTimeAsync(100)];
  expect(await lost).toContain("Failed to fetch");
});
