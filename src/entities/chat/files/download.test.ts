import { afterEach, beforeEach, expect, onTestFinished, test, vi } from "vitest";
import { type NativeDownload, registerNativeDownload } from "#entities/chat/matrix/index";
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
  ["a slow download succeeds", 20, { size: 10 }],
  ["a download fails once it stalls", 40, { kind: "network", message: "Download stalled" }],
])("%s (a byte every %i s)", async (_, seconds, outcome) => {
  serveSlowly(seconds);
  const percents: number[] = [];
  const options = {
    account: "Anna",
    size: 0,
    type: "image/png",
    signal: new AbortController().signal,
    onPercent: (percent: number) => percents.push(percent),
  };
  const result = download("https://server.example/file", options).catch((error: unknown) => error);
  await vi.advanceTimersByTimeAsync(500_000);
  expect(await result).toMatchObject(outcome);
  if (seconds === 20) expect(percents).toEqual([10, 20, 30, 40, 50, 60, 70, 80, 90, 99]);
});

test("a network's login page is not taken for a photo, but a web page can be sent as a file", async () => {
  const headers = { "Content-Type": "text/html; charset=utf-8" };
  vi.stubGlobal("fetch", async () => new Response("<h1>Welcome</h1>", { headers }));
  const read = (type: string) =>
    download("https://server.example/file", {
      account: "Anna",
      size: 0,
      type,
      signal: new AbortController().signal,
      onPercent: vi.fn(),
    });
  await expect(read("image/png")).rejects.toMatchObject({ kind: "network", isFinal: false });
  expect(await (await read("text/html")).text()).toBe("<h1>Welcome</h1>");
});

function usePhone(way: NativeDownload["download"]): void {
  let isWanted = true;
  registerNativeDownload({ isWanted: () => isWanted, download: way });
  onTestFinished(() => void (isWanted = false));
}

test.each([
  ["Unexpected status 404", { kind: "missing", isFinal: true }],
  ["Socket closed", { kind: "network", isFinal: false }],
])("the phone's own download fails: %s", async (text, failure) => {
  usePhone(() => Promise.reject(new Error(text)));
  const options = {
    account: "Anna",
    size: 0,
    type: "image/png",
    signal: new AbortController().signal,
    onPercent: vi.fn(),
  };
  await expect(download("https://server.example/file", options)).rejects.toMatchObject(failure);
});

test("a download by the phone's shell ends when it is cancelled or stalls", async () => {
  const hang = vi.fn(async (_request: unknown, onPercent: (percent: number) => void) => {
    setTimeout(() => onPercent(1), 100_000);
    return new Promise<Blob>(() => {});
  });
  usePhone(hang);
  const user = new AbortController();
  const options = { account: "Anna", size: 0, type: "image/png", onPercent: vi.fn() };
  const ends = [user.signal, new AbortController().signal].map((signal) =>
    download("https://server.example/file", { ...options, signal }).catch((error: Error) => [
      error.message,
      Date.now(),
    ]),
  );
  const start = Date.now();
  await vi.advanceTimersByTimeAsync(1000);
  user.abort(new Error("cancelled"));
  expect(await ends[0]).toEqual(["cancelled", start + 1000]);
  await vi.advanceTimersByTimeAsync(300_000);
  expect(await ends[1]).toEqual(["Download stalled", start + 220_000]);
});
