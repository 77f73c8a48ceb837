/** Limits for data from other users: the browser stores about five million characters for the whole site. */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { Transaction } from "#entities/platform/records/index";
import { hShare } from "../display/index";
import { alice, boris, openHost } from "./testHost";

const QUOTA = 5_000_000;
const LONG = "x".repeat(60_000);
let host: Awaited<ReturnType<typeof openHost>>;
const used = () => [...host.stored].reduce((sum, [key, text]) => sum + key.length + text.length, 0);

beforeEach(async () => {
  vi.spyOn(console, "warn").mockImplementation(() => {});
  host = await openHost();
  const { setItem } = localStorage;
  localStorage.setItem = (key, text) => {
    if (used() - (host.stored.get(key)?.length ?? -key.length) + text.length > QUOTA) throw new Error("full");
    setItem(key, text);
  };
  host.controls.giveCoins(alice.address, 100);
  host.controls.mine();
  host.signIn(alice);
  await host.app.Actions.prepare();
  await host.app.platform.sdk.node.get.timepr();
});
afterEach(() => host.end());

function longPost(txid: string): hShare {
  const post = new hShare();
  post._import({ txid, c: LONG, m: "", t: [], i: [] });
  return post;
}

test("long posts of other users can't fill the storage", () => {
  const { notifications, videos, recommendations } = host.app.platform.sdk;
  void notifications.init();
  for (let n = 0; n < 107; n++)
    notifications.addFromWs({ txid: `repost ${n}`, msg: "event", time: n, share: longPost(`post ${n}`) });
  const { notifications: kept } = JSON.parse(host.stored.get(`${alice.address}notificationsv15`)!);
  expect([kept.length > 3, kept[0].txid]).toEqual([true, "repost 106"]);
  for (let n = 0; n < 30; n++) videos.historyset(`video ${n}`, { time: 5, data: longPost("video").export() });
  expect(videos.historygetall().length).toBeGreaterThan(3);
  recommendations.shares = Array.from({ length: 30 }, (_, n) => longPost(`new ${n}`));
  recommendations.save();
  expect(used()).toBeLessThan(1_600_000);
});

test("saved posts leave space for payments, and the user is told when the limit is reached", async () => {
  const { localshares } = host.app.platform.sdk;
  host.app.hsdk.userInfo.insertFromResponseSmall([{ address: boris.address, n: "Boris" }]);
  const save = (n: number) => localshares.saveShare(Object.assign(longPost(`post${n}`), { address: boris.address }));
  const saveAll = async () => {
    for (let n = 0; n < 80; n++) await save(n);
  };
  const reason = await saveAll().catch((error: unknown) => error);
  expect(host.app.platform.errorHandlerSimple(reason as string)).toContain("no room");
  expect(localshares.getShareIds().length).toBeGreaterThan(30);
  expect(used()).toBeLessThan(2_100_000);
  await localshares.deleteShare("post0");
  await save(90);
});

test("data from other users is removed if payments and drafts need space", async () => {
  const { platform, Actions } = host.app;
  for (let n = 0; n < 9; n++) localStorage.setItem(`P${n}notificationsv15`, "x".repeat(500_000));
  localStorage.setItem("own", "x".repeat(QUOTA - used() - 3));
  const payment = new Transaction();
  payment.source.set([alice.address]);
  payment.reciever.set([{ address: boris.address, amount: 2 }]);
  const action = Actions.addAction(alice.address, payment);
  await action.processingWithIteractions(true);
  expect(action.transaction).toBeTruthy();

  localStorage.setItem("P1notificationsv15", "x".repeat(QUOTA - used() - 18));
  platform.sdk.articles.storage.push({ id: "draft" } as never);
  platform.sdk.articles.save();
  expect(host.stored.get(`${alice.address}articles`)).toContain("draft");
});

test("thousands of small outputs leave free space, and are requested again after a reload", () => {
  const { Actions } = host.app;
  const account = Actions.addAccount(alice.address);
  const output = { vout: 0, address: alice.address, amount: 0.00000001, scriptPubKey: "76".repeat(25) };
  const value = Array.from({ length: 20_000 }, (_, n) => ({ ...output, txid: `${n}`.padStart(64, "0") }));
  account.unspents = { ...account.unspents, value, updated: new Date() };
  account.save();
  expect(host.stored.get("actions_v0")!.length).toBeLessThan(100_000);
  Actions.load();
  expect(Actions.addAccount(alice.address).unspents.updated).toBeNull();
});
