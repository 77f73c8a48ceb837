import { afterEach, beforeEach, expect, it, vi } from "vitest";

const job = { type: "decryptFile", data: new ArrayBuffer(16), secret: "1" } as const;
/** The error when the page runs this job, since the data is invalid. It proves that the job ran there. */
const pageError = { name: "OperationError" };

class FakeWorker {
  static made: FakeWorker[] = [];
  onmessage?: (event: { data: unknown }) => void;
  onerror?: (event: object) => void;
  terminate = vi.fn();
  postMessage = vi.fn<(request: { id: number }) => void>();
  constructor() {
    FakeWorker.made.push(this);
  }
}

beforeEach(() => {
  vi.resetModules();
  vi.stubGlobal("Worker", FakeWorker);
  vi.spyOn(console, "error").mockImplementation(() => {});
  vi.spyOn(console, "warn").mockImplementation(() => {});
  FakeWorker.made = [];
});
afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

it("runs jobs on the page when no worker has ever responded", async () => {
  const { isCryptoWorkerAvailable, runCrypto } = await import("./workerPool");
  expect(isCryptoWorkerAvailable()).toBe(true);
  const result = runCrypto(() => job);
  await expect.poll(() => FakeWorker.made[0].postMessage).toHaveBeenCalled();
  FakeWorker.made[0].onerror!({ message: "cannot load" });
  await expect(result).rejects.toMatchObject(pageError);
  expect(isCryptoWorkerAvailable()).toBe(false);
  await expect(runCrypto(() => job)).rejects.toMatchObject(pageError);
  expect(FakeWorker.made).toHaveLength(1);
});

it("starts a worker again after the page could not load the code either", async () => {
  vi.doMock("./jobs", () => {
    throw new TypeError("Failed to fetch");
  });
  const { runCrypto } = await import("./workerPool");
  const result = runCrypto(() => job);
  await expect.poll(() => FakeWorker.made[0].postMessage).toHaveBeenCalled();
  FakeWorker.made[0].onerror!({ message: "cannot load" });
  await expect(result).rejects.toThrow("nocode");
  vi.doUnmock("./jobs");
  runCrypto(() => job).catch(() => {});
  await expect.poll(() => FakeWorker.made).toHaveLength(2);
});

it("replaces a worker that stops responding, not one that is busy", async () => {
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
  const { runCrypto } = await import("./workerPool");
  const results = [runCrypto(() => job), runCrypto(() => job)];
  const [first] = FakeWorker.made;
  await expect.poll(() => first.postMessage).toHaveBeenCalledTimes(2);
  const [[{ id }]] = first.postMessage.mock.calls;
  vi.advanceTimersByTime(29_000);
  first.onmessage!({ data: { id, result: "done" } });
  expect(await results[0]).toBe("done");
  vi.advanceTimersByTime(29_000);
  expect(first.terminate).not.toHaveBeenCalled();
  vi.advanceTimersByTime(1_000);
  expect(first.terminate).toHaveBeenCalled();
  await expect(results[1]).rejects.toMatchObject(pageError);
  runCrypto(() => job).catch(() => {});
  await expect.poll(() => FakeWorker.made).toHaveLength(2);
});

it("starts more workers under load, and ends them when they are idle", async () => {
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
  vi.stubGlobal("navigator", { hardwareConcurrency: 8 });
  const { runCrypto } = await import("./workerPool");
  const reply = (worker: FakeWorker) => {
    for (const [{ id }] of worker.postMessage.mock.calls) worker.onmessage!({ data: { id, result: id } });
  };
  const first = runCrypto(() => job);
  await expect.poll(() => FakeWorker.made[0].postMessage).toHaveBeenCalled();
  reply(FakeWorker.made[0]);
  await first;
  const results = Array.from({ length: 100 }, () => runCrypto(() => job));
  await expect.poll(() => FakeWorker.made.flatMap((worker) => worker.postMessage.mock.calls)).toHaveLength(101);
  expect(FakeWorker.made.map((worker) => worker.postMessage.mock.calls.length)).toEqual([26, 25, 25, 25]);
  FakeWorker.made.forEach(reply);
  expect(new Set(await Promise.all(results)).size).toBe(100);
  vi.advanceTimersByTime(30_000);
  expect(FakeWorker.made.filter(({ terminate }) => !terminate.mock.calls.length)).toHaveLength(1);
});
