/** The channel store against the local network's nodes. */
import { createPinia, setActivePinia } from "pinia";
import { afterAll, afterEach, beforeAll, beforeEach, expect, onTestFinished, test, vi } from "vitest";
import { watch } from "vue";
import { sleep } from "#shared/lib/async/timeout";
import { alice, boris, openPlatform, signIn } from "#entities/platform/testPlatform";
import { loadPlatform } from "#entities/platform/appInitializer";
import { asRecords } from "#entities/platform/nodeFields";
import { setChannelStorage, useChannelStore } from "./index";

type Storage = NonNullable<Parameters<typeof setChannelStorage>[0]>;

let platform: Awaited<ReturnType<typeof openPlatform>>;
let channels: ReturnType<typeof useChannelStore>;

beforeAll(async () => {
  platform = await openPlatform();
  platform.controls.followMany("Alice", 25);
});
beforeEach(() => {
  setActivePinia(createPinia());
  signIn(boris);
  signIn(alice);
  channels = useChannelStore();
  vi.spyOn(console, "warn").mockImplementation(() => {});
});
afterEach(() => platform.controls.clearFaults());
afterAll(() => platform.close());

/** A storage for the list. `rows` describes its entries as "0 Name". */
function openStorage(): { storage: Storage; rows: () => string[] } {
  let rows: Awaited<ReturnType<Storage["getAll"]>> = [];
  const storage: Storage = {
    getAll: async () => rows,
    replaceAll: async (all) => void (rows = all),
  };
  return { storage, rows: () => rows.map(({ syncOrder, name }) => `${syncOrder} ${name}`) };
}

/** One of the servers may not have returned the previous page yet. */
const untilItFails = (load: () => Promise<void>, error: () => string | null) =>
  expect.poll(() => load().then(error)).toBeTruthy();

const names = () => channels.channels.map(({ name }) => name);
/** How much of the list, or of the open channel's feed, is loaded. */
const list = () => ({ count: channels.channels.length, hasMore: channels.hasMoreChannels });
const feed = () => ({ count: channels.activePosts.length, hasMore: channels.activeHasMorePosts });

/** After this time, a channel that is opened again loads its posts again. */
function letMinutePass(): void {
  vi.setSystemTime(Date.now() + 60_000);
  onTestFinished(() => void vi.useRealTimers());
}

test("loads the list page by page, continues after a failure, and stores it", async () => {
  const { storage, rows } = openStorage();
  setChannelStorage(storage);
  await channels.hydrateFromDatabase();
  await channels.fetchChannels(true);
  expect(list()).toEqual({ count: 20, hasMore: true });

  platform.controls.fail("getsubscribeschannels", { error: -32000 }, 99);
  await untilItFails(channels.fetchChannels, () => channels.channelError);
  expect(list()).toEqual({ count: 20, hasMore: true });
  platform.controls.clearFaults();
  await channels.fetchChannels();
  await expect.poll(list).toEqual({ count: 25, hasMore: false });
  expect(channels.channelError).toBeNull();
  expect(rows()).toEqual(names().map((name, i) => `${i} ${name}`));
});

test("shows the stored list offline at the next start; an unfollowed channel disappears once all pages are loaded", async () => {
  const { storage, rows } = openStorage();
  setChannelStorage(storage);
  await channels.fetchChannels(true);
  await expect.poll(() => channels.fetchChannels().then(list)).toEqual({ count: 25, hasMore: false });
  signIn(boris);
  expect(names()).toEqual([]);
  signIn(alice);
  setChannelStorage(storage);
  platform.controls.fail("getsubscribeschannels", { error: -32000 }, 99);
  await Promise.all([channels.hydrateFromDatabase(), channels.fetchChannels(true)]);
  expect(names()).toHaveLength(25);

  platform.controls.clearFaults();
  platform.controls.publish(alice.address, "unsubscribe", { address: channels.channels[22].address });
  platform.controls.mine();
  await channels.fetchChannels(true);
  expect(names()).toHaveLength(25);
  await channels.fetchChannels();
  await expect.poll(names).toHaveLength(24);
  expect(rows()).toEqual(names().map((name, i) => `${i} ${name}`));
});

test("a feed continues after a failure, and is reloaded once the list has a newer post", async () => {
  await channels.fetchChannels(true);
  const { address } = channels.channels[3];
  platform.controls.writeMany(address, 14);
  const captions = () => channels.activePosts.map(({ caption }) => caption);
  await channels.fetchChannels(true); // updates the height, up to which posts are requested
  channels.setActiveChannel(address);
  await expect.poll(captions).toHaveLength(10);

  platform.controls.fail("getprofilefeed", { error: -32000 }, 99);
  await untilItFails(
    () => channels.fetchPosts(address),
    () => channels.postsError,
  );
  expect(feed()).toEqual({ count: 10, hasMore: true });
  platform.controls.clearFaults();
  await Promise.all([channels.fetchPosts(address), channels.fetchPosts(address)]);
  await expect.poll(feed).toEqual({ count: 15, hasMore: false });
  expect(channels.postsError).toBeNull();

  const callsBefore = platform.callsOf("getprofilefeed");
  channels.setActiveChannel(address);
  expect(platform.callsOf("getprofilefeed")).toBe(callsBefore);
  platform.controls.publish(address, "share", { c: "Just now", m: "", u: "", t: [], i: [] });
  platform.controls.mine();
  await channels.fetchChannels(true);
  channels.setActiveChannel(address);
  expect(captions()).toHaveLength(15);
  await expect.poll(captions).toHaveLength(16);
  expect(captions()[0]).toBe("Just now");
  expect(new Set(channels.activePosts.map(({ txid }) => txid)).size).toBe(16);
});

test("deleted posts are gone when a channel is opened again later", async () => {
  await channels.fetchChannels(true);
  const { address } = channels.channels[4];
  platform.controls.writeMany(address, 3);
  await channels.fetchChannels(true);
  channels.setActiveChannel(address);
  await expect.poll(() => channels.activePosts).toHaveLength(4);
  const counts: number[] = [];
  watch(
    () => channels.activePosts.length,
    (count) => counts.push(count),
    { flush: "sync" },
  );
  const [, deleted] = channels.activePosts;
  platform.controls.publish(address, "contentDelete", { txidEdit: deleted.txid });
  platform.controls.mine();
  channels.clearActiveChannel();
  letMinutePass();
  platform.controls.lie(0, "getprofilefeed", () => []); // it lags
  platform.controls.lie(1, "getprofilefeed", (posts: object[]) => sleep(300).then(() => posts));
  channels.setActiveChannel(address);
  await expect.poll(() => channels.activePosts).toHaveLength(3);
  expect(counts).toEqual([0, 4, 3]); // closed and opened again
});

test("deleted posts are gone even while one server doesn't respond", async () => {
  await channels.fetchChannels(true);
  const { address } = channels.channels[3];
  platform.controls.writeMany(address, 3);
  await channels.fetchChannels(true);
  channels.setActiveChannel(address);
  await expect.poll(() => channels.activePosts).toHaveLength(4);
  platform.controls.publish(address, "contentDelete", { txidEdit: channels.activePosts[1].txid });
  platform.controls.mine();
  channels.clearActiveChannel();
  letMinutePass();
  platform.controls.lie(1, "getprofilefeed", () => sleep(300).then(() => Promise.reject(new Error("hung"))));
  channels.setActiveChannel(address);
  await expect.poll(() => channels.activePosts, { timeout: 5000 }).toHaveLength(3);
});

test("a channel that is opened again offline shows its known posts without an error", async () => {
  await channels.fetchChannels(true);
  const { address } = channels.channels[5];
  channels.setActiveChannel(address);
  await expect.poll(() => channels.activePosts).toHaveLength(1);
  channels.clearActiveChannel();
  letMinutePass();
  platform.controls.fail("getprofilefeed", { error: -32000 }, 99);
  channels.setActiveChannel(address);
  await expect.poll(() => channels.isLoadingPosts).toBe(false);
  expect(channels.activePosts).toHaveLength(1);
  expect(channels.postsError).toBeNull();
});

test.each([0, 1])("server %i alone can neither hide the newest posts nor end a list", async (liar) => {
  const { controls } = platform;
  const { api } = await loadPlatform();
  await api.set.current(api.get.proxies()[0].id);
  await channels.fetchChannels(true);
  const { address } = channels.channels.at(-1)!;
  controls.writeMany(address, 34);
  controls.publish(address, "share", { c: "Just now", m: "", u: "", t: [], i: [] });
  controls.mine();
  const newest = await api.rpc("getprofilefeed", [0, "", 40, "", [], [], [], [], [], "", address]);
  const old = asRecords(newest).slice(3, 14);
  controls.lie(liar, "getsubscribeschannels", ({ height, channels: all }: any) => ({
    height,
    channels: all.slice(1, 9).map((one: object) => ({ ...one, lastContent: { ...old[0], time: 9e9 } })),
  }));
  const madeUp = { ...old[0], txid: "f".repeat(64), time: 9e9 };
  controls.lie(liar, "getprofilefeed", (page: any[]) => [
    madeUp,
    ...page.filter(({ txid }) => old.some((one) => one.txid === txid)),
  ]);
  await channels.fetchChannels(true);
  const newestCaption = () => channels.channels.find((one) => one.address === address)?.lastContent?.caption;
  await expect.poll(newestCaption).toBe("Just now");
  expect(channels.channels).toHaveLength(20);

  channels.setActiveChannel(address);
  await expect.poll(() => channels.activePosts[0]?.caption).toBe("Just now");
  while (channels.activeHasMorePosts) await channels.fetchPosts(address);
  const all = await api.rpc("getprofilefeed", [0, "", 90, "", [], [], [], [], [], "", address], {
    proxy: api.get.proxies()[1 - liar].id,
  });
  await expect.poll(() => channels.activePosts.map(({ txid }) => txid)).toEqual(asRecords(all).map(({ txid }) => txid));
});

test("a feed loads at once, page by page, while a server doesn't respond", async () => {
  const { controls } = platform;
  await channels.fetchChannels(true);
  const { address } = channels.channels[7];
  controls.writeMany(address, 14);
  controls.lie(0, "getprofilefeed", () => new Promise(() => {}));
  channels.setActiveChannel(address);
  await expect.poll(() => channels.activePosts).toHaveLength(10);
  await channels.fetchPosts(address);
  expect(feed()).toEqual({ count: 15, hasMore: false });
});

test("invalid entries on a full page end neither the list nor a feed", async () => {
  const { controls } = platform;
  await channels.fetchChannels(true);
  const { address } = channels.channels.at(-1)!;
  controls.writeMany(address, 14);
  for (const proxy of [0, 1]) {
    controls.lie(proxy, "getsubscribeschannels", ({ height, channels: [, ...rest] }: any) => ({
      height,
      channels: [{}, ...rest],
    }));
    controls.lie(proxy, "getprofilefeed", ([, ...rest]: object[]) => [{}, ...rest]);
  }
  await channels.fetchChannels(true);
  channels.setActiveChannel(address);
  await expect.poll(() => channels.activePosts).toHaveLength(9);
  expect(feed().hasMore).toBe(true);
  expect(list().hasMore).toBe(true);
});

test("drops answers to requests of the previous account", async () => {
  const { storage, rows } = openStorage();
  platform.controls.delay("getsubscribeschannels", 100);
  const fetchingForAlice = channels.fetchChannels(true);
  signIn(boris);
  setChannelStorage(storage);
  await Promise.all([fetchingForAlice, channels.fetchChannels(true)]);
  expect(names()).toEqual([]);
  expect(rows()).toEqual([]);
  expect(channels.isLoadingChannels).toBe(false);
});

test("a single server can neither rename a channel nor forge its posts", async () => {
  const { controls } = platform;
  const { api } = await loadPlatform();
  await api.set.current(api.get.proxies()[0].id);
  controls.lie(0, "getuserprofile", (people: object[]) => people.map((person) => ({ ...person, n: "Mallory" })));
  controls.lie(0, "getsubscribeschannels", ({ height, channels: [first] }: { height: number; channels: any[] }) => ({
    height,
    channels: [{ ...first, name: "Mallory", lastContent: { ...first.lastContent, c: "Send me coins" } }],
  }));
  await channels.fetchChannels(true);
  await expect.poll(() => JSON.stringify(channels.channels[0])).not.toMatch(/Mallory|Send me coins/);
  expect(channels.channels[0].lastContent).toHaveProperty("caption", expect.any(String));
});
