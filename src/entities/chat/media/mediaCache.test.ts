import "fake-indexeddb/auto";
import { expect, it, vi } from "vitest";
import { ChatDatabase } from "#entities/chat/db/index";
import { reportFullStorage } from "#shared/lib/storage/fullStorage";
import { MediaCache } from "./mediaCache";
import { IndexedDbMediaStore, mediaCachePath } from "./mediaStore";

vi.mock("#shared/lib/storage/fullStorage", async (original) => ({
  ...(await original<typeof import("#shared/lib/storage/fullStorage")>()),
  reportFullStorage: vi.fn(),
}));

let databases = 0;

function openCache(maxBytes: number) {
  const db = new ChatDatabase(`media-${++databases}`);
  const cache = new MediaCache(db, new IndexedDbMediaStore(db), { maxBytes });
  const put = (mxc: string, size: number, roomId = "!a") =>
    cache.put(mxc, new Blob(["x".repeat(size)]), { roomId, category: "media", fileName: mxc });
  return { db, cache, put };
}

it("deletes the least recently used files when the limit is exceeded", async () => {
  const clock = vi.spyOn(Date, "now");
  const at = (time: number) => clock.mockReturnValue(time);
  const { cache, put } = openCache(100);
  at(1);
  await put("a", 40);
  at(2);
  await put("b", 40);
  at(3);
  expect((await cache.get("a"))?.type).toBe("application/octet-stream");
  at(4);
  await put("c", 30);
  clock.mockRestore();
  expect(await cache.get("b")).toBeNull();
  expect((await cache.get("a"))?.size).toBe(40);
  expect(await cache.getTotalSize()).toBe(70);
});

it("deletes only the files of one room, and stores nothing after logout", async () => {
  const { db, cache, put } = openCache(1000);
  await Promise.all([put("a", 1), put("b", 2), put("c", 4, "!other")]);
  expect(await cache.deleteByRoom("!a")).toBe(2);
  expect(await cache.getTotalSize()).toBe(4);
  const late = put("late", 1);
  await cache.clearAll(true);
  await Promise.all([late, put("later", 1)]);
  expect([await db.mediaCacheIndex.count(), await db.mediaCacheBlobs.count()]).toEqual([0, 0]);
});

it("is emptied when the storage is full, and only an error after that is reported to the user", async () => {
  const { db, cache, put } = openCache(1000);
  await put("a", 1);
  const write = () =>
    db.changeMessages(async () => {
      throw new DOMException("", "QuotaExceededError");
    });
  await expect(write()).rejects.toThrow();
  await vi.waitFor(async () => expect(await cache.getTotalSize()).toBe(0));
  expect(reportFullStorage).not.toHaveBeenCalled();
  // the cache may still be emptied: writes are retried until then
  await expect.poll(() => write().catch(() => vi.mocked(reportFullStorage).mock.calls.length)).toBe(1);
});

it("does not delete files of other rooms, or files whose URL only begins the same", async () => {
  const { db, cache, put } = openCache(1000);
  const names = ["mxc://s/a", "mxc://s/a#400", "mxc://s/ab"];
  await Promise.all([...names.map((name) => put(name, 1)), put("mxc://s/other", 1, "!other")]);
  const left = () => db.mediaCacheIndex.toCollection().primaryKeys();
  const deleteMessage = (url: string) => cache.forget("!a", { fileInfo: { name: "", type: "", size: 0, url } });
  for (const url of ["m", "mxc://s/", "mxc://s/other"]) await deleteMessage(url);
  expect(await left()).toHaveLength(4);
  await deleteMessage("mxc://s/a");
  expect(await left()).toEqual(["mxc://s/ab", "mxc://s/other"]);
});

it("has a path for each URL", () => {
  expect(mediaCachePath("mxc://s/??>>~~")).toMatch(/^media-cache\/[\w-]+$/);
});
