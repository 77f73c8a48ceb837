/** The channel store against the local network's nodes. */
import { createPinia, setActivePinia } from "pinia";
import { afterAll, beforeAll, beforeEach, expect, test, vi } from "vitest";
import { alice, boris, openPlatform, signIn } from "../testPlatform";
import { loadPlatform } from "../appInitializer";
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
afterAll(() => platform.close());

function openStorage(): { storage: Storage; rows: () => string[] } {
  let rows: Awaited<ReturnType<Storage["getAll"]>> = [];
  const storage: Storage = {
    getAll: async () => rows,
    replaceAll: async (all) => void (rows = all),
    bulkUpsert: async (added) => void (rows = [...rows, ...added]),
  };
  return { storage, rows: () => rows.map(({ syncOrder, name }) => `${syncOrder} ${name}`) };
}

const names = () => channels.channels.map(({ name }) => name);

test("the list comes page by page, is stored, and shows offline at the next start", async () => {
  const { storage, rows } = openStorage();
  setChannelStorage(storage);
  await channels.hydrateFromDatabase();
  await channels.fetchChannels(true);
  expect([channels.channels.length, channels.hasMoreChannels]).toEqual([20, true]);

  platform.controls.fail("getsubscribeschannels", { error: -32000 }, 3);
  await channels.fetchChannels();
  expect([channels.channels.length, channels.hasMoreChannels, !!channels.channelError]).toEqual([20, true, true]);
  await channels.fetchChannels();
  expect([channels.channels.length, channels.hasMoreChannels, channels.channelError]).toEqual([25, false, null]);
  expect(rows()).toEqual(names().map((name, i) => `${i} ${name}`));

  signIn(boris);
  expect(names()).toEqual([]);
  signIn(alice);
  setChannelStorage(storage);
  platform.controls.fail("getsubscribeschannels", { error: -32000 }, 3);
  await Promise.all([channels.hydrateFromDatabase(), channels.fetchChannels(true)]);
  expect(names()).toHaveLength(25);

  platform.controls.publish(alice.address, "unsubscribe", { address: channels.channels[22].address });
  platform.controls.mine();
  await channels.fetchChannels(true);
  expect(names()).toHaveLength(25);
  await channels.fetchChannels();
  expect(names()).toHaveLength(24);
  expect(rows()).toEqual(names().map((name, i) => `${i} ${name}`));
});

test("a feed goes on where it failed, and is renewed once the list names a newer post", async () => {
  await channels.fetchChannels(true);
  const { address } = channels.channels[3];
  platform.controls.writeMany(address, 14);
  const captions = () => channels.activePosts.map(({ caption }) => caption);
  const until = (count: number) => expect.poll(captions).toHaveLength(count);
  await channels.fetchChannels(true); // the height of the new posts
  channels.setActiveChannel(address);
  await until(10);

  platform.controls.fail("getprofilefeed", { error: -32000 }, 3);
  await channels.fetchPosts(address);
  expect([captions().length, !!channels.postsError, channels.activeHasMorePosts]).toEqual([10, true, true]);
  await Promise.all([channels.fetchPosts(address), channels.fetchPosts(address)]);
  expect([captions().length, channels.postsError, channels.activeHasMorePosts]).toEqual([15, null, false]);

  const before = platform.callsOf("getprofilefeed");
  channels.setActiveChannel(address);
  expect(platform.callsOf("getprofilefeed")).toBe(before);
  platform.controls.publish(address, "share", { c: "Just now", m: "", u: "", t: [], i: [] });
  platform.controls.mine();
  await channels.fetchChannels(true);
  channels.setActiveChannel(address);
  expect(captions()).toHaveLength(15);
  await until(16);
  expect(captions()[0]).toBe("Just now");
  expect(new Set(channels.activePosts.map(({ txid }) => txid)).size).toBe(16);
});

test("one server can't keep a channel's posts, nor the list, to itself", async () => {
  const { api } = await loadPlatform();
  await api.set.current(api.get.proxies()[0].id);
  platform.controls.lie(0, "getsubscribeschannels", { height: 1, channels: [] });
  platform.controls.lie(0, "getprofilefeed", []);
  await channels.fetchChannels(true);
  expect(channels.channels).toHaveLength(20);
  channels.setActiveChannel(channels.channels[5].address);
  await expect.poll(() => channels.activePosts).toHaveLength(1);
  platform.controls.calm();
});

test("junk on a full page ends neither the list nor a channel's posts", async () => {
  const { api } = await loadPlatform();
  await api.set.current(api.get.proxies()[0].id);
  await channels.fetchChannels(true);
  const { address } = channels.channels[7];
  platform.controls.writeMany(address, 14);
  platform.controls.lie(0, "getsubscribeschannels", ({ height, channels: [, ...rest] }: any) => ({
    height,
    channels: [{}, ...rest],
  }));
  platform.controls.lie(0, "getprofilefeed", ([, ...rest]: object[]) => [{}, ...rest]);
  await channels.fetchChannels(true);
  channels.setActiveChannel(address);
  await expect.poll(() => channels.activePosts).toHaveLength(9);
  expect([channels.hasMoreChannels, channels.activeHasMorePosts]).toEqual([true, true]);
  platform.controls.calm();
});

test("what was asked for by the former account goes nowhere", async () => {
  const { storage, rows } = openStorage();
  platform.controls.delay("getsubscribeschannels", 100);
  const late = channels.fetchChannels(true);
  signIn(boris);
  setChannelStorage(storage);
  await Promise.all([late, channels.fetchChannels(true)]);
  expect([names(), rows(), channels.isLoadingChannels]).toEqual([[], [], false]);
});

test("one server alone can't rename a channel, nor put words into it", async () => {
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
  controls.calm();
});
