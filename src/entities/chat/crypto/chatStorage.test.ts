import "fake-indexeddb/auto";
import Dexie from "dexie";
import { afterEach, expect, it, vi } from "vitest";
import { openChatStorage } from "./chatStorage";

const HOUR = 3_600_000;

afterEach(async () => {
  vi.useRealTimers();
  await Dexie.delete("test");
});

it("keeps texts until their time to live is over", async () => {
  const first = await openChatStorage("test");
  const written = Promise.all([first.set("room one", "1"), first.set("room two", "2"), first.set("other", "3")]);
  expect(await first.get("room one")).toBe("1");
  await written;
  await first.clear("room ");
  expect(await Promise.all(["room one", "room two", "other"].map((key) => first.get(key)))).toEqual([
    undefined,
    undefined,
    "3",
  ]);
  first.close();

  for (const [days, expected] of [
    [29, "3"],
    [30, undefined],
  ] as const) {
    vi.setSystemTime(Date.now() + days * 24 * HOUR);
    const later = await openChatStorage("test");
    expect(await later.get("other")).toBe(expected);
    later.close();
    vi.useRealTimers();
  }
});

it("fails with a description when the database can't be opened", async () => {
  vi.spyOn(indexedDB, "open").mockImplementation(() => {
    throw new Error("denied");
  });
  await expect(openChatStorage("test")).rejects.toThrow("ChatStorage: error initiating IndexedDB");
  vi.restoreAllMocks();
});
