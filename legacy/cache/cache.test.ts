import "fake-indexeddb/auto";
import { afterEach, beforeEach, describe, expect, test, vi } from "vitest";
import { ResoursesDB } from "#entities/platform/sdk/indexedCache";
import { ResoursesDB as KeyValueCache } from "./keyValueCache";

const YEAR = 365 * 24 * 3600;

beforeEach(() => void vi.useFakeTimers({ toFake: ["Date"] }));
afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

const later = (seconds: number) => vi.setSystemTime(Date.now() + seconds * 1000);

describe("the cache in IndexedDB", () => {
  test("returns a record until it expires, and then deletes it", async () => {
    const cache = new ResoursesDB("expiring", 1, ["profiles"]);
    await cache.set("profiles", 3600, "P1", { name: "Alice" });
    const written = Math.floor(Date.now() / 1000);
    later(3599);
    expect(await cache.get("profiles", "P1")).toEqual({ data: { name: "Alice" }, date: written });
    later(1);
    await expect(cache.get("profiles", "P1")).rejects.toBe("delete");
    await expect(cache.get("profiles", "P1", true)).rejects.toBe("Data does not exist");
  });

  test("keeps expired records for a year in native shells, for callers that accept them", async () => {
    vi.stubGlobal("desktopShell", { isDesktop: true });
    const cache = new ResoursesDB("shell", 1, ["profiles"]);
    await cache.set("profiles", 3600, "P1", "Alice");
    later(3600);
    await expect(cache.get("profiles", "P1")).rejects.toBe("Data does not exist");
    expect((await cache.get("profiles", "P1", true)).data).toBe("Alice");
    later(YEAR);
    await expect(cache.get("profiles", "P1")).rejects.toBe("delete");
  });

  test("is emptied for a new version, which may have other stores", async () => {
    const old = new ResoursesDB("versions", 1, ["profiles", "posts"]);
    await old.set("profiles", 60, "P1", "Alice");
    const next = new ResoursesDB("versions", 2, ["profiles", "comments"]);
    await expect(next.get("profiles", "P1")).rejects.toBe("Data does not exist");
    expect([...(await next.getdb()).objectStoreNames]).toEqual(["comments", "profiles"]);
  });
});

test("the cache in local storage", async () => {
  const stored = new Map<string, string>();
  vi.stubGlobal("localStorage", {
    getItem: (key: string) => stored.get(key) ?? null,
    setItem: stored.set.bind(stored),
  });
  vi.useFakeTimers();
  const cache = new KeyValueCache("cache", 1);
  await cache.getdb();
  await cache.set("profiles", 60, "P1", { name: "Alice" });
  await cache.set("profiles", 10, "P2", "Bob");
  await vi.advanceTimersByTimeAsync(5000);

  const reopened = new KeyValueCache("cache", 1);
  await reopened.getdb();
  expect(await reopened.get("profiles", "P1")).toEqual({ name: "Alice" });
  later(10);
  await expect(reopened.get("profiles", "P2")).rejects.toBe("delete");
  await expect(reopened.get("profiles", "P2")).rejects.toBe("empty3");
  const newer = new KeyValueCache("cache", 2);
  await newer.getdb();
  await expect(newer.get("profiles", "P1")).rejects.toBe("empty3");
});
