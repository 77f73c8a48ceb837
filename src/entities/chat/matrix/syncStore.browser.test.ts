import { IndexedDBStore } from "matrix-js-sdk";
import type { ISyncResponse } from "matrix-js-sdk/lib/sync-accumulator";
import { afterEach, expect, it, vi } from "vitest";
import { SyncStore } from "./syncStore";

let stores = 0;
const spyOnWorkers = () => vi.spyOn(Worker.prototype, "postMessage");

afterEach(() => {
  vi.useRealTimers();
  vi.restoreAllMocks();
});

function syncResponse(token: string, body: string): ISyncResponse {
  const event = {
    type: "m.room.message",
    event_id: `$${body}`,
    sender: "@a:b",
    origin_server_ts: 1,
    content: { body },
  };
  const timeline = { events: [event], prev_batch: token, limited: false };
  return { next_batch: token, rooms: { join: { "!a:b": { timeline } } } } as unknown as ISyncResponse;
}

async function opened(name: string): Promise<SyncStore> {
  const store = new SyncStore(name);
  await store.startup();
  return store;
}

async function stored(store: Pick<SyncStore, "getSavedSync" | "getSavedSyncToken">) {
  const token = await store.getSavedSyncToken();
  const saved = await store.getSavedSync();
  return [token, ...(saved?.roomsData.join["!a:b"].timeline.events ?? []).map(({ content }) => content.body)];
}

it("reads the rooms that earlier versions have stored, and they read the ones stored here", async () => {
  const name = `store ${++stores}`;
  const earlier = () => new IndexedDBStore({ indexedDB, dbName: name });
  const before = earlier();
  await before.startup();
  await before.setSyncData(syncResponse("s1", "one"));
  await before.save(true);

  const posted = spyOnWorkers();
  vi.useFakeTimers({ toFake: ["setTimeout"] }); // no timeouts: on a busy machine, the worker loads slowly
  const store = await opened(name);
  expect(await stored(store)).toEqual(["s1", "one"]);
  await store.setSyncData(syncResponse("s2", "two"));
  await store.save();
  expect(posted).toHaveBeenCalledTimes(3);

  const after = earlier();
  await after.startup();
  expect(await stored(after)).toEqual(["s2", "one", "two"]);
});

it.each([
  ["cannot start", (worker: Worker) => void worker.dispatchEvent(new ErrorEvent("error", { message: "refused" }))],
  ["does not load", () => void vi.advanceTimersByTime(5000)],
  ["never responds", () => void vi.advanceTimersByTime(60_000)],
])("stores on the page when the worker %s", async (_, fail) => {
  const name = `store ${++stores}`;
  vi.spyOn(console, "warn").mockImplementation(() => {});
  const posted = spyOnWorkers().mockImplementation(function (this: Worker) {
    queueMicrotask(() => fail(this));
  });
  vi.useFakeTimers({ toFake: ["setTimeout"] });
  const store = await opened(name);
  await store.setSyncData(syncResponse("s1", "one"));
  await store.save();
  expect(posted).toHaveBeenCalledTimes(1);
  posted.mockRestore();
  expect(await stored(await opened(name))).toEqual(["s1", "one"]);
});

it("does not wait for a worker that stops responding, and keeps the rooms stored before", async () => {
  const name = `store ${++stores}`;
  const store = await opened(name);
  await store.setSyncData(syncResponse("s1", "one"));
  await store.save();
  const posted = spyOnWorkers().mockImplementation(() => {});
  await store.setSyncData(syncResponse("s2", "two"));
  posted.mockRestore();
  expect(await stored(await opened(name))).toEqual(["s1", "one"]);
});

it("closes its connection to a database that is being deleted", async () => {
  const name = `store ${++stores}`;
  const store = await opened(name);
  await store.setSyncData(syncResponse("s1", "one"));
  await store.save();
  await new Promise((done) => (indexedDB.deleteDatabase(`matrix-js-sdk:${name}`).onsuccess = done));
  await store.setSyncData(syncResponse("s2", "two"));
  store.close();
  const names = (await indexedDB.databases()).map((database) => database.name);
  expect(names).not.toContain(`matrix-js-sdk:${name}`);
});
