import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { hShare } from "../../../display/index";
import { alice, boris, openHost } from "../../testHost";

let host: Awaited<ReturnType<typeof openHost>>;
const videos = () => host.app.platform.sdk.videos;
const asked = () => host.controls.calls.filter(({ call }) => call === "peertube/videos");
const link = (id: string) => `peertube://videos.example/${id}`;
const onServer = (uuid: string, more: object = {}) => ({
  uuid,
  from: "videos.example",
  previewPath: "/previews/a.jpg",
  createdAt: "2024-01-01T00:00:00Z",
  ...more,
});

beforeEach(async () => {
  host = await openHost();
  host.controls.autoMine(false);
  vi.spyOn(console, "warn").mockImplementation(() => {});
});
afterEach(async () => {
  await host.end();
  delete (globalThis as { peertubeglobalcache?: object }).peertubeglobalcache;
});

test("data of all videos is loaded with one request, and a silent service doesn't block the others", async () => {
  const cases = {
    old: { createdAt: "2020-01-01T00:00:00Z", aspectRatio: 0.5 },
    live: { isLive: true, aspectRatio: 1 },
    shapeless: {},
    tall: { aspectRatio: 0.56 },
    "song/audio": {},
  };
  const records = Object.entries(cases).map(([id, more]) => [link(id), onServer(id, more)]);
  host.controls.answer("peertube/videos", Object.fromEntries(records), Infinity);
  host.controls.fail("bitchute");
  const others = [
    "https://www.brighteon.com/12345678-1234-4234-8234-123456789012",
    "https://www.bitchute.com/video/abc/",
    "https://youtu.be/xyz",
    "https://shop.example/",
  ];
  const links = [...others, ...Object.keys(cases).map(link), link("gone")];
  await videos().info(links);
  const { storage } = videos();
  expect(Object.keys(cases).map((id) => storage[link(id)].data!.aspectRatio)).toEqual([1.78, 1.78, 1, 0.56, 1]);
  expect(storage.tall.data!.image).toBe("https://videos.example/previews/a.jpg");
  expect(storage[others[2]].data!.image).toContain("xyz");
  expect([storage[others[0]], storage[others[1]], storage[others[3]]]).toEqual([undefined, undefined, undefined]);
  const { peertubeglobalcache } = globalThis as unknown as { peertubeglobalcache: Record<string, object> };
  expect(peertubeglobalcache.song).toBe(peertubeglobalcache["song/audio"]);

  await videos().info(links.slice(2)); // includes the one that the servers don't know
  expect(asked()).toHaveLength(1);
  await videos().info([link("tall")], true, true);
  expect(asked()[1].body).toMatchObject({ urls: [link("tall")], update: true });
});

test("a video feed contains only playable videos, together with their data", async () => {
  host.controls.createAccount({ secret: boris.privateKey, name: "boris" });
  for (const id of ["a", "gone"])
    host.controls.publish(boris.address, "video", { c: id, u: link(id), t: ["x"], l: "en" });
  host.controls.mine();
  host.controls.answer("peertube/videos", { [link("a")]: onServer("a") }, Infinity);
  const { shares, videocache } = await videos().infoWithShares([link("a"), link("gone")]);
  expect(shares.map(({ caption }) => caption)).toEqual(["a"]);
  expect(Object.keys(videocache)).toEqual([link("a"), link("gone")]);

  const feed = await host.app.platform.sdk.feed.get({ author: boris.address });
  expect([feed.shares.length, feed.videocache.a.data!.isCorrect]).toEqual([2, true]);
  host.controls.fail("getprofilefeed", { error: -32000 });
  expect((await host.app.platform.sdk.feed.get({ author: alice.address })).shares).toEqual([]);
});

test("the watch history is limited and separate for each account", () => {
  host.signIn(alice);
  const post = { txid: "p", c: "Birds", m: "x" };
  const day = (n: number) => new Date(2026, 0, 1, 0, n);
  vi.useFakeTimers({ toFake: ["Date"] });
  for (let n = 0; n < 305; n++) {
    vi.setSystemTime(day(n));
    videos().historyset(`post${n}`, { time: n, percent: 50, data: post });
  }
  vi.useRealTimers();
  host.stored.set("videohistory_v1_damaged", "{");
  const all = videos().historygetall();
  expect([all.length, all[0].txid, all[0].date]).toEqual([300, "post304", day(304).toISOString()]);
  expect((all[0].data!.share as hShare).caption).toBe("Birds");
  expect(videos().historyget("post4")).toEqual({ time: 0, percent: 0 });
  expect(videos().historyget("post5")).toMatchObject({ time: 5, percent: 50 });

  host.signIn(boris);
  expect(videos().historyget("post7")).toEqual({ time: 0, percent: 0 });
  expect(videos().historygetall()).toEqual([]);
  videos().historyset("post7", { time: 1 });
  host.signIn(alice);
  expect(videos().historyget("post7")).toMatchObject({ time: 7, percent: 50 });
  const shared = { time: 9, owner: alice.address }; // the format of earlier versions
  host.stored.set("videohistory_v1_old", JSON.stringify(shared));
  videos().historyset("old", { ...videos().historyget("old"), percent: 5 });
  expect([videos().historyget("old").time, host.stored.has("videohistory_v1_old")]).toEqual([9, false]);
});

test("a posted video is removed from the list of unposted ones, and a damaged list is logged", () => {
  const error = vi.fn();
  host.app.Logger = { error };
  host.signIn(alice);
  host.stored.set("unpostedVideos", JSON.stringify({ [alice.address]: ["a", "b", "a"], [boris.address]: ["a"] }));
  videos().unposted.remove("a");
  expect(JSON.parse(host.stored.get("unpostedVideos")!)).toEqual({ [alice.address]: ["b"], [boris.address]: ["a"] });
  host.stored.set("unpostedVideos", "{");
  videos().unposted.remove("a");
  expect(host.stored.get("unpostedVideos")).toBe("{");
  expect(error.mock.calls[0][0]).toMatchObject({ err: "DAMAGED_LOCAL_STORAGE", code: 801 });
});
