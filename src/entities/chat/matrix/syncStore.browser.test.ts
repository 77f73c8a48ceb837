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

function news(place: string, body: string): ISyncResponse {
  const event = {
    type: "m.room.message",
    event_id: `$${body}`,
    sender: "@a:b",
    origin_server_ts: 1,
    content: { body },
  };
  const timeline = { events: [event], prev_batch: place, limited: false };
  return { next_batch: place, rooms: { join: { "!a:b": { timeline } } } } as unknown as ISyncResponse;
}

async function opened(name: string): Promise<SyncStore> {
  const store = new SyncStore(name);
  await store.startup();
  return store;
}

async function stored(store: Pick<SyncStore, "getSavedSync" | "getSavedSyncToken">) {
  const place = await store.getSavedSyncToken();
  const saved = await store.getSavedSync();
  return [place, ...(saved?.roomsData.join["!a:b"].timeline.events ?? []).map(({ content }) => content.body)];
}

it("goes on with what earlier versions have stored, and they with this", async () => {
  const name = `store ${++stores}`;
  const earlier = () => new IndexedDBStore({ indexedDB, dbName: name });
  const before = earlier();
  await before.startup();
  await before.setSyncData(news("s1", "one"));
  await before.save(true);

  const posted = spyOnWorkers();
  const store = await opened(name);
  expect(await stored(store)).toEqual(["s1", "one"]);
  await store.setSyncData(news("s2", "two"));
  await store.save();
  expect(posted).toHaveBeenCalledTimes(3);

  const after = earlier();
  await after.startup();
  expect(await stored(after)).toEqual(["s2", "one", "two"]);
});

it.each([
  ["cannot start", (worker: Worker) => void worker.dispatchEvent(new ErrorEvent("error", { message: "refused" }))],
  ["does not load", () => void vi.advanceTimersByTime(5000)],
  ["never answers", () => void vi.advanceTimersByTime(60_000)],
])("the page stores by itself where a worker %s", async (_, fail) => {
  const name = `store ${++stores}`;
  vi.spyOn(console, "warn").mockImplementation(() => {});
  const posted = spyOnWorkers().mockImplementation(function (this: Worker) {
    queueMicrotask(() => fail(this));
  });
  vi.useFakeTimers({ toFake: ["setTimeout"] });
  const store = await opened(name);
  await store.setSyncData(news("s1", "one"));
  await store.save();
  expect(posted).toHaveBeenCalledTimes(1);
  posted.mockRestore();
  expect(await stored(await opened(name))).toEqual(["s1", "one"]);
});

it("waits for no worker that falls silent later; what it has stored before stays", async () => {
  const name = `store ${++stores}`;
  const store = await opened(name);
  await store.setSyncData(news("s1", "one"));
  await store.save();
  const posted = spyOnWorkers().mockImplementation(() => {});
  await store.setSyncData(news("s2", "two"));
  posted.mockRestore();
  expect(await stored(await opened(name))).toEqual(["s1", "one"]);
});

it("lets go of a database that is to be deleted", async () => {
  const name = `store ${++stores}`;
  const store = await opened(name);
  await store.setSyncData(news("s1", "one"));
  await store.save();
  await new Promise((done) => (indexedDB.deleteDatabase(`matrix-js-sdk:${name}`).onsuccess = done));
  await store.setSyncData(news("s2", "two"));
  store.close();
  const names = (await indexedDB.databases()).map((database) => database.name);
  expect(names).not.toContain(`matrix-js-sdk:${name}`);
});
