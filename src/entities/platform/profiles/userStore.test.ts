import { createPinia, setActivePinia } from "pinia";
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { watchEffect } from "vue";
import { PROFILE_TTL_MS, useUserStore, type UserProfile } from "./index";

const requests: string[][] = [];
const onChain = new Map<string, Partial<UserProfile>>();
let areNodesDown = false;
vi.mock("#entities/platform/index", () => ({
  loadPlatform: async () => ({
    initApi: async () => {},
    loadUsersInfo: async (addresses: string[]) => {
      requests.push(addresses);
      if (areNodesDown) throw new Error("all nodes failed");
    },
    getUserData: (address: string) => onChain.get(address) ?? null,
  }),
}));

const stored = new Map<string, string>();
vi.stubGlobal("localStorage", {
  getItem: (key: string) => stored.get(key) ?? null,
  setItem: (key: string, value: string) => stored.set(key, value),
  removeItem: (key: string) => stored.delete(key),
});

const profile = (address: string, name: string, age = 0): UserProfile => ({
  address,
  name,
  image: "",
  about: "about",
  site: "",
  language: "",
  cachedAt: Date.now() - age,
});

beforeEach(() => {
  vi.useFakeTimers();
  setActivePinia(createPinia());
  requests.length = 0;
  onChain.clear();
  stored.clear();
});
afterEach(() => {
  useUserStore().cleanup();
  vi.useRealTimers();
});

it("loads the profiles that lists request in few calls, and notifies the views once", async () => {
  const addresses = Array.from({ length: 70 }, (_, n) => `P${n}`);
  for (const address of addresses) onChain.set(address, { name: `Name ${address}` });
  const users = useUserStore();
  const shown = vi.fn(() => users.getUser("P69")?.name);
  watchEffect(shown, { flush: "sync" });
  users.enqueueProfiles(addresses.slice(0, 40));
  users.enqueueProfiles(addresses);
  await vi.advanceTimersByTimeAsync(1000);
  expect(requests.map(({ length }) => length)).toEqual([30, 30, 10]);
  expect(shown.mock.results.map(({ value }) => value)).toEqual([undefined, "Name P69"]);
  expect(Object.keys(JSON.parse(stored.get("merelin-chat-users")!))).toHaveLength(70);
});

it("does not notify views again and again for an address without a profile", async () => {
  const users = useUserStore();
  const ask = vi.fn(() => users.getUser("PNobody") ?? users.enqueueProfiles(["PNobody"]));
  watchEffect(ask, { flush: "sync" });
  await vi.advanceTimersByTimeAsync(50_000);
  expect(ask).toHaveBeenCalledTimes(2); // the second time after the answer
});

it("retries when no node has responded", async () => {
  const users = useUserStore();
  onChain.set("P1", { name: "Ben" });
  areNodesDown = true;
  users.enqueueProfiles(["P1"]);
  await vi.advanceTimersByTimeAsync(5000);
  areNodesDown = false;
  await vi.advanceTimersByTimeAsync(10_000);
  expect(users.getUser("P1")?.name).toBe("Ben");
  expect(requests).toEqual([["P1"], ["P1"]]);
});

it("looks up addresses without a profile once more, in few calls", async () => {
  const users = useUserStore();
  const addresses = Array.from({ length: 70 }, (_, n) => `P${n}`);
  users.enqueueProfiles(addresses);
  await vi.advanceTimersByTimeAsync(5000);
  onChain.set("P1", { name: "Ben" });
  vi.setSystemTime(Date.now() - 86_400_000); // the clock was ahead, and is corrected
  await vi.advanceTimersByTimeAsync(60_000);
  expect(users.getUser("P1")?.name).toBe("Ben");
  await vi.advanceTimersByTimeAsync(3_600_000);
  expect(requests.map(({ length }) => length)).toEqual([30, 30, 10, 30, 30, 10]);
});

it("loads a profile once for several views", async () => {
  const users = useUserStore();
  onChain.set("P1", { name: "Ben" });
  await Promise.all([users.loadUserIfMissing("P1"), users.loadUserIfMissing("P1"), users.loadUsersBatch(["P1", "P2"])]);
  expect(requests).toEqual([["P1"], ["P2"]]);
  expect(users.getUser("P2")).toBeUndefined();
  expect(["P1", "P2", "P3"].map(users.hasNoProfile)).toEqual([false, true, false]);
});

it("shows an old profile at once, reloads it later, and keeps texts that the answer lacks", async () => {
  const users = useUserStore();
  users.setUser("P1", profile("P1", "Ben", PROFILE_TTL_MS + 1));
  users.setUser("P2", profile("P2", "Eva", -PROFILE_TTL_MS - 1)); // the clock was ahead
  onChain.set("P1", { name: " ", image: "new.jpg" });
  await users.loadUsersBatch(["P1", "P2"]);
  expect(users.getUser("P1")?.name).toBe("Ben");
  await vi.advanceTimersByTimeAsync(300);
  expect(users.getUser("P1")).toEqual({ ...profile("P1", "Ben"), image: "new.jpg", cachedAt: expect.any(Number) });
  expect(requests).toEqual([["P1", "P2"]]);
});

it("cuts names that are too long", async () => {
  onChain.set("PA", { name: "A".repeat(60_000) });
  const users = useUserStore();
  await users.loadUserIfMissing("PA");
  expect(users.getUser("PA")?.name).toHaveLength(128);
});

it("a logout clears all profiles, including running requests, and the next account can load them", async () => {
  const users = useUserStore();
  onChain.set("P1", { name: "Ben" });
  const loading = users.loadUserIfMissing("P1");
  users.cleanup();
  await loading;
  await vi.advanceTimersByTimeAsync(1000);
  expect([users.users.size, stored.size]).toEqual([0, 0]);
  void users.loadUserIfMissing("P1");
  users.cleanup();
  await users.loadUserIfMissing("P1");
  expect(users.getUser("P1")?.name).toBe("Ben");
  onChain.set("P1", { name: "Benjamin" });
  await vi.advanceTimersByTimeAsync(2 * PROFILE_TTL_MS + 10_000);
  expect(users.getUser("P1")?.name).toBe("Benjamin");
});

it("stores the most recent profiles within a quota", async () => {
  const withText = (address: string, length: number, age: number) => ({
    ...profile(address, "Ben", age),
    about: "x".repeat(length),
  });
  useUserStore().setUsers([
    withText("older", 200_000, 3),
    withText("old", 200_000, 2),
    withText("endless", 600_000, 1),
    withText("new", 200_000, 0),
  ]);
  await vi.advanceTimersByTimeAsync(1000);
  expect(Object.keys(JSON.parse(stored.get("merelin-chat-users")!))).toEqual(["new", "old"]);
});

it("after a reload, reloads profiles that one server alone returned, and drops a name on which servers disagree", async () => {
  onChain.set("P1", { name: "Mallory", unconfirmed: true });
  await useUserStore().loadUserIfMissing("P1");
  await vi.advanceTimersByTimeAsync(1000);
  setActivePinia(createPinia());
  const users = useUserStore();
  expect(users.getUser("P1")).toMatchObject({ name: "Mallory", cachedAt: 0 });
  onChain.clear();
  await users.loadUserIfMissing("P1");
  await vi.advanceTimersByTimeAsync(1000);
  expect(users.getUser("P1")).toBeUndefined();
});
