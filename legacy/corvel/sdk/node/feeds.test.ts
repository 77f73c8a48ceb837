import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { hShare } from "../../../display/index";
import { Share } from "#entities/platform/records/index";
import { alice, boris, openHost } from "../../testHost";
import type { FeedQuery } from "./feedQuery";

let host: Awaited<ReturnType<typeof openHost>>;
let ids: string[];
const shares = () => host.app.platform.sdk.node.shares;
const callsOf = (method: string) => host.controls.calls.filter(({ call }) => call === method);

beforeEach(async () => {
  host = await openHost();
  host.controls.autoMine(false);
  for (const { privateKey } of [alice, boris]) host.controls.createAccount({ secret: privateKey, name: privateKey[0] });
  host.signIn(alice);
  const link = (n: number) => (n % 5 ? "" : "https://www.youtube.com/watch?v=abc");
  ids = Array.from({ length: 25 }, (_, n) =>
    host.controls.publish(
      boris.address,
      "share",
      { c: `Birds №${n}`, m: "50 %", u: link(n), t: ["Birds"], l: "en" },
      1e9 + n,
    ),
  ).toReversed();
  host.controls.mine();
});
afterEach(() => host.end());

type Feed = "hierarchical" | "getprofilefeed" | "getsubscribesfeed";
const page = (query: FeedQuery, feed: Feed = "hierarchical", cache?: string) =>
  new Promise<hShare[]>((done, fail) =>
    shares()[feed](query, (posts, error) => (error ? fail(error) : done(posts)), cache),
  );
const txids = (posts: hShare[]) => posts.map(({ txid }) => txid);

test("a feed is loaded page by page, without gaps or duplicates", async () => {
  const query = { count: 10 };
  const pages = [await page(query), await page(query), await page(query), await page(query)];
  expect(pages.map(txids)).toEqual([ids.slice(0, 10), ids.slice(10, 20), ids.slice(20), []]);
  expect(pages[0][0]).toMatchObject({ caption: "Birds №24", message: "50 %", address: boris.address });
  expect(txids(await page({ count: 10 }, "hierarchical", "cache"))).toEqual(ids);
  expect(txids(await page({ count: 10 }, "hierarchical", "clear"))).toEqual(ids.slice(0, 10));

  const newer = host.controls.publish(boris.address, "share", { c: "New", t: ["x"], l: "en" });
  host.controls.mine();
  expect(txids(await page({ count: -10 }))).toEqual([]); // a separate list, which has no first post yet
  expect(txids(await page({ count: -10, txid: ids[0] }))).toContain(newer);
});

test("resetting a feed while its next page loads doesn't damage it", async () => {
  const query = { count: 10 };
  await page(query);
  host.controls.delay("gethierarchicalstrip", 300);
  const late = page(query);
  expect(txids(await page(query, "hierarchical", "clear"))).toEqual(ids.slice(0, 10));
  expect(txids(await late)).toEqual(ids.slice(10, 20));
  expect(txids(await page(query))).toEqual(ids.slice(10, 20));
  expect(txids(await page(query, "hierarchical", "cache"))).toEqual(ids.slice(0, 20));
});

test("a video feed continues after pages without videos", async () => {
  const query = { count: 3, video: true };
  const found: string[] = [];
  for (let n = 0; n < 9; n++) found.push(...txids(await page(query)));
  expect(found).toEqual(ids.filter((_, i) => (24 - i) % 5 === 0));
});

test("equal requests that run at the same time share an answer, and different ones don't", async () => {
  const [a, b] = await Promise.all([page({ count: 5 }), page({ count: 5 })]);
  expect([a, b].map(txids)).toEqual([ids.slice(0, 5), ids.slice(0, 5)]);
  expect(await page({ count: 5 }, "hierarchical", "cache")).toHaveLength(5);
  expect(callsOf("gethierarchicalstrip")).toHaveLength(1);
  expect(await page({ count: 5, tagsexcluded: ["birds"] })).toEqual([]);
  expect(await page({ count: 5, tagsfilter: ["Birds"] })).toHaveLength(5);
  expect(callsOf("gethierarchicalstrip").at(-1)!.body.parameters[4]).toEqual(["birds"]);
});

test("an author's feed starts with pending posts, and an error loses no posts", async () => {
  host.signIn(boris);
  const post = new Share("en");
  post.caption.set("On its way");
  post.tags.set("birds");
  const action = host.app.Actions.addAction(boris.address, post);
  const query = { author: boris.address, count: 10 };
  const [first, ...others] = await page(query, "getprofilefeed");
  expect([first.caption, ...txids(others)]).toEqual(["On its way", ...ids.slice(0, 10)]);
  const again = async () => txids(await page({ ...query }, "getprofilefeed", "clear"));
  const sent = host.controls.publish(boris.address, "share", { c: "Sent", t: ["x"], l: "en" });
  Object.assign(action, { transaction: sent });
  host.controls.mine();
  expect(await again()).toEqual([sent, ...ids.slice(0, 10)]); // the cached answer from before the block
  action.setCompleted();
  expect(await again()).toEqual([sent, ...ids.slice(0, 9)]);
  expect(callsOf("getprofilefeed")[0].body.parameters.slice(-5)).toEqual(["", boris.address, "", "", "desc"]);
  vi.spyOn(console, "warn").mockImplementation(() => {});
  host.controls.fail("getprofilefeed", { error: -32000 }, 2);
  await expect(page(query, "getprofilefeed")).rejects.toMatchObject({ code: -32000 });
  expect(txids(await page(query, "getprofilefeed"))).toEqual(ids.slice(9, 19));
});

test.each([
  ["is pending", "Owls"],
  ["is mined", "Owls"],
  ["was rejected", "Birds №24"],
])("another edit of a post starts from the right version if the first one %s", async (state, caption) => {
  host.signIn(boris);
  await host.app.Actions.prepare();
  const read = () => new Promise<hShare>((done) => shares().getbyid([ids[0]], (posts) => done(posts![0])));
  const edit = (await read()).alias();
  edit.caption.set("Owls");
  if (state === "was rejected") host.controls.fail("sendrawtransactionwithmessage", { error: 41 }, Infinity);
  await host.app.Actions.addActionAndSendIfCan(edit).catch(() => {});
  if (state === "is mined") host.controls.mine();
  await host.app.Actions.getAccounts()[boris.address].loadUnspents();
  await vi.waitFor(async () => expect(await read()).toMatchObject({ caption, message: "50 %" }));
});

test("a deleted post disappears when the feed is loaded again", async () => {
  const read = (reload?: boolean) =>
    new Promise<string[]>((done) => shares().getbyid(ids.slice(0, 2), (posts) => done(txids(posts!)), reload));
  expect(await read()).toEqual(ids.slice(0, 2));
  host.controls.publish(boris.address, "contentDelete", { txidEdit: ids[0] });
  host.controls.mine();
  expect(await read(true)).toEqual([ids[1]]);
});

test("the query is returned with its default values", async () => {
  const query: FeedQuery = { height: 5 };
  await page(query);
  expect(query).toMatchObject({ height: 5, count: 10, lang: "en", tagsfilter: [], begin: "", address: alice.address });
  for (const feed of ["best", "recommended"] as const) {
    const [, , asked] = await new Promise<any[]>((done) => shares()[feed]({}, (...answer) => done(answer)));
    expect(asked).toEqual({ count: "20", address: alice.address });
  }
});

test("a list of ids is loaded in pages, and promoted posts include their authors", async () => {
  const by = (list: string[]) =>
    new Promise<string[]>((done) => shares().getbyids(list, null, 10, (posts) => done(txids(posts ?? []))));
  expect(await by(ids)).toEqual(ids.slice(0, 10));
  expect(await by(ids.slice(5, 8))).toEqual(ids.slice(5, 8));
  expect(await by(ids)).toEqual(ids.slice(9, 19));
  expect(await by(ids)).toEqual(ids.slice(18));
  expect(await by(ids)).toEqual([]);

  host.controls.publish(alice.address, "contentBoost", { content: ids[7] });
  host.controls.mine();
  const boosted = await new Promise<hShare[]>((done) => shares().getboostfeed({}, done));
  expect(txids(boosted)).toEqual([ids[7]]);
  expect(host.app.hsdk.userInfo.get(boris.address)?.name).toBe("b");
});

test("the chain's height and clock are updated once for simultaneous callers, and the clock offset is not reset meanwhile", async () => {
  const { platform } = host.app;
  host.controls.shiftClock(30);
  await Promise.all([platform.sdk.node.get.timepr(), platform.sdk.node.get.timepr()]);
  expect(platform.currentBlock).toBe(host.controls.mine() - 1);
  expect(Math.abs(platform.timeDifference! - 30)).toBeLessThanOrEqual(1);
  expect(callsOf("getnodeinfo")).toHaveLength(3); // the first reported height is compared with the answers of both proxies

  // all proxies are asked about such a large offset, and transactions that are signed meanwhile need the previous one
  host.controls.shiftClock(1000);
  const seen = new Set<number | undefined>();
  const watching = setInterval(() => seen.add(platform.timeDifference), 1);
  platform.lasttimecheck = null;
  await platform.sdk.node.get.timepr();
  clearInterval(watching);
  expect(platform.timeDifference).toBeGreaterThan(900);
  expect(seen).not.toContain(0);
});

test("a post's visibility setting hides it from other users", async () => {
  const { app, controls, signIn } = host;
  const codes = () =>
    (["reg", "sub", "paid"] as const).map((visibility) =>
      shares().checkvisibility({ address: boris.address, visibility: () => visibility }),
    );
  expect(codes()).toEqual([false, "sub", "paid"]);
  controls.publish(alice.address, "subscribe", { address: boris.address });
  controls.mine();
  await app.hsdk.userInfo.load(alice.address, false, true);
  expect(codes()).toEqual([false, false, "paid_check"]);
  signIn(null);
  expect(codes()).toEqual(["reg", "sub", "paid"]);
  signIn(boris);
  expect(codes()).toEqual([false, false, false]);
});
