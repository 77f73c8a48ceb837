import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { UpvoteShare } from "#entities/platform/records/index";
import { alice, boris, openHost } from "../../testHost";
import type { Task } from "./recommendations/tasks";

let host: Awaited<ReturnType<typeof openHost>>;
let ids: string[];
const sdk = () => host.app.platform.sdk;
const asked = (method: string) => host.controls.calls.filter(({ call }) => call === method);
const txids = (posts: { txid: string }[]) => posts.map(({ txid }) => txid);

beforeEach(async () => {
  host = await openHost();
  host.controls.autoMine(false);
  for (const { privateKey } of [alice, boris]) host.controls.createAccount({ secret: privateKey, name: privateKey[0] });
  host.signIn(alice);
  const publish = (t: string, n: number) =>
    host.controls.publish(boris.address, "share", { c: `${t} ${n}`, t: [t], l: "en" }, 1e9 + n);
  publish("cats", 0);
  ids = Array.from({ length: 20 }, (_, n) => publish("birds", n)).toReversed();
  host.controls.answer("gettags", [{ tag: "birds", count: 20 }], Infinity);
  host.app.platform.currentBlock = host.controls.mine();
  await host.app.hsdk.share.load(ids[0]);
  await new Promise<void>((done) => sdk().tags.cloud(() => done()));
});
afterEach(() => host.end());

/** Runs the debounced tasks. */
async function runTasks(): Promise<void> {
  const { recommendations } = sdk();
  recommendations.schedulermake();
  recommendations.maketasks();
  await vi.waitFor(() => expect(recommendations.planned.some(({ status }) => status === "processing")).toBe(false));
}

async function rate(txid: string, value: number): Promise<void> {
  await host.app.Actions.prepare();
  host.app.Actions.addAccount(alice.address);
  const rating = host.app.hsdk.share.get(txid)!.upvote(value) as UpvoteShare;
  await host.app.Actions.addActionAndSendIfCan(rating);
}

test("rated posts lead to recommendations with the same tags, each of them only once", async () => {
  const { recommendations } = sdk();
  await rate(ids[0], 5);
  await runTasks();
  expect(asked("gettopfeed").map(({ body }) => body.parameters.slice(2, 5))).toEqual([[15, "", ["birds"]]]);
  const waiting = txids(recommendations.shares);
  expect(waiting).toEqual(ids.slice(0, 12)); // of the 15 requested posts, the best 12 are kept; newer ones rank higher
  const offered = txids(recommendations.getshares(7));
  await runTasks(); // five remain
  expect(txids(recommendations.shares).filter((txid) => offered.includes(txid))).toEqual([]);
  await runTasks();
  expect(recommendations.getcompleted("tags")).toHaveLength(2); // no third task while six posts are in stock

  await rate(offered[1], 5);
  expect(recommendations.storage.keys).toEqual({ tags: 1 });
  const left = txids(recommendations.shares);
  host.app.platform.clear();
  host.app.hsdk.clearStorageAndObjects();
  await recommendations.load();
  expect(txids(recommendations.shares)).toEqual(left);
  expect(recommendations.sharesinfo[left[0]]).toMatchObject({ key: "tags", info: { tags: ["birds"] } });
});

test("equal tasks are planned once, one runs at a time, and a sign-out stops it", async () => {
  const { recommendations, memtags } = sdk();
  memtags.add(["birds"]);
  recommendations.schedulers.tags();
  recommendations.schedulers.tags();
  recommendations.plans({ address: boris.address }, "users");
  expect(recommendations.planned.map(({ type }) => type)).toEqual(["tags", "users"]);
  const [tags, users] = recommendations.planned as Task[];
  host.controls.delay("getrecommendedcontentbyaddress", 50);
  const running = recommendations.maketask(users);
  recommendations.maketasks();
  expect(tags.status).toBe("created");
  host.app.platform.clear();
  host.signIn(boris);
  await running;
  expect([recommendations.shares, recommendations.planned, recommendations.storage.status]).toEqual([[], [], []]);
  memtags.add(["birds"]);
  await runTasks();
  expect(recommendations.shares).toHaveLength(12);
});

test("posts of blocked authors are not recommended", async () => {
  const { recommendations, memtags } = sdk();
  memtags.add(["birds"]);
  await runTasks();
  host.controls.publish(alice.address, "blocking", { address: boris.address });
  host.controls.mine();
  await host.app.hsdk.userInfo.load(alice.address, false, true);
  expect(recommendations.getshares(3)).toEqual([]);
});

test("a started video ranks higher, and a seen or rated one lower", () => {
  const { recommendations, videos } = sdk();
  const post = host.app.hsdk.share.get(ids[0])!;
  Object.assign(post, { url: "peertube://videos.example/abc", score: 50, comments: 2, reposted: 1 });
  const points = [0, 5, 6, 94, 95].map((percent) => {
    videos.historyset(post.txid, { percent, time: 1 });
    return recommendations.point(post);
  });
  // 50 (score) + 2 × 10 (comments) + 50 (repost) + 10 (every author); × 10 for a started video, ÷ 100 for a seen one
  expect(points).toEqual([130, 130, 1300, 1300, 1.3]);
  post.myVal = 5;
  expect(recommendations.point(post)).toBe(0.13);
});
