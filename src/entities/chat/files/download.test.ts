import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { download } from "./download";

beforeEach(() => void vi.useFakeTimers());
afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

/** A server that sends ten bytes, one every so many seconds. */
function serveSlowly(seconds: number): void {
  const send = async (_url: string, { signal }: RequestInit) => {
    let sent = 0;
    const body = new ReadableStream({
      async pull(controller) {
        await new Promise((resolve) => setTimeout(resolve, seconds * 1000));
        if (signal!.aborted) return controller.error(signal!.reason);
        controller.enqueue(Uint8Array.of(sent++));
        if (sent === 10) controller.close();
      },
    });
    return new Response(body, { headers: { "Content-Length": "10" } });
  };
  vi.stubGlobal("fetch", send);
}

test.each([
  [20, { size: 10 }],
  [40, { kind: "network", message: "Download stalled" }],
])("with a byte every %i s", async (seconds, outcome) => {
  serveSlowly(seconds);
  const percents: number[] = [];
  const options = {
    size: 0,
    signal: new AbortController().signal,
    onPercent: (percent: number) => percents.push(percent),
  };
  const result = download("https://server.example/file", options).catch((error: unknown) => error);
  await vi.advanceTimersByTimeAsync(500_000);
  expect(await result).toMatchObject(outcome);
  if (seconds === 20) expect(percents).toEqual([10, 20, 30, 40, 50, 60, 70, 80, 90, 99]);
});
