import { afterEach, expect, it, vi } from "vitest";
import { LongPoll } from "./longPoll";

afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

it("fails when the server does not respond in time", async () => {
  vi.useFakeTimers();
  const silent = (_input: unknown, { signal }: RequestInit) =>
    new Promise((_, reject) => signal!.addEventListener("abort", () => reject(signal!.reason)));
  vi.stubGlobal("fetch", silent);
  const failure = vi.fn();
  const request = new LongPoll().fetch("http://server/sync?since=s5&timeout=60000").catch(failure);
  await vi.advanceTimersByTimeAsync(70_000);
  expect(failure).not.toHaveBeenCalled();
  await vi.advanceTimersByTimeAsync(10_000);
  await request;
  expect(failure).toHaveBeenCalled();
});

it("treats a connection closed by a proxy as an empty response, and a lost connection as an error", async () => {
  vi.useFakeTimers();
  const closeAfter = (ms: number) => () =>
    new Promise((_, reject) => void setTimeout(() => reject(new TypeError("Failed to fetch")), ms));
  const send = () => new LongPoll().fetch("http://server/sync?since=s5&timeout=60000").catch(String);
  vi.stubGlobal("fetch", closeAfter(60_000));
  const closed = send();
  await vi.advanceTimersByTimeAsync(60_000);
  expect(await ((await closed) as Response).json()).toEqual({ next_batch: "s5" });
  vi.stubGlobal("fetch", closeAfter(100));
  const lost = send();
  await vi.advanceTimersByTimeAsync(100);
  expect(await lost).toContain("Failed to fetch");
});
