import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { hSettings } from "../../../display/index";
import { alice, boris, openHost } from "../../testHost";
import { Notifications } from "./notifications";

let host: Awaited<ReturnType<typeof openHost>>;
beforeEach(async () => {
  vi.spyOn(console, "warn").mockImplementation(() => {});
  host = await openHost();
  host.controls.autoMine(false);
  host.signIn(alice);
});
afterEach(async () => {
  await host.end();
  vi.restoreAllMocks();
});

const sdk = () => host.app.platform.sdk;
const callbackResult = <T>(start: (done: (...answer: any[]) => void) => void) =>
  new Promise<T>((done, fail) => start((result, error) => (error ? fail(error) : done(result))));
const loadHeight = () => host.app.platform.sdk.node.get.timepr();

/** Simulates a reload for the same account. */
async function reload() {
  sdk().notifications.forget();
  await callbackResult(sdk().notifications.initcl);
  return sdk().notifications;
}

test("notifications are restored after a reload, with their users and shortened posts", async () => {
  const { controls, app, stored } = host;
  controls.createAccount({ secret: boris.privateKey, name: "Boris" });
  const post = controls.publish(boris.address, "share", { c: "Birds", m: "b".repeat(90_000), t: ["x"], l: "en" });
  controls.mine();
  await loadHeight();
  stored.set(`${alice.address}notificationsv14`, "old");
  await Promise.all([app.hsdk.userInfo.load(boris.address), app.hsdk.share.load(post)]);
  const notifications = await reload();
  const people = { user: app.hsdk.userInfo.get(boris.address), share: app.hsdk.share.get(post) };
  notifications.addFromWs({ txid: "a", msg: "event", time: 5, ...people });
  notifications.addFromWs({ txid: "b", msg: "event", time: 7, settings: new hSettings() });
  notifications.addFromWs({ txid: "own", msg: "transaction", address: alice.address, tx: {} });
  for (let n = 0; n < 160; n++) notifications.addFromWs({ txid: `old ${n}`, msg: "event", time: 1 });
  notifications.addFromWs({ txid: "c", msg: "event", time: 9, share: { exported: {}, type: "unknown" } });
  notifications.seen(["a", "unknown"]);

  const after = await reload();
  expect(after.storage.notifications).toHaveLength(149); // without the damaged one
  expect(after.storage.notifications!.slice(0, 3).map(({ txid }) => txid)).toEqual(["b", "a", "old 159"]);
  const notification = after.find("a")!;
  expect([notification.user.name, notification.share.caption, notification.share.message.length]).toEqual([
    "Boris",
    "Birds",
    1000,
  ]);
  expect([notification.seen! > 0, after.find("b")!.seen, after.find("own")]).toEqual([true, undefined, undefined]);
  expect([...stored.keys()].filter((key) => key.includes("notificationsv"))).toHaveLength(1);

  const exporting = vi.spyOn(notification.share, "export");
  const height = app.platform.currentBlock;
  for (const next of [1, 2, -5]) after.wsBlock(height + next);
  expect(exporting).toHaveBeenCalledTimes(1); // new blocks don't change the list, so it isn't serialized again
  expect((await reload()).storage.block).toBe(height + 2);
  host.signIn(boris);
  expect((await reload()).storage.notifications).toEqual([]);
});

test("notifications that one tab has added or marked as seen are kept when another one saves", async () => {
  await loadHeight();
  const first = await reload();
  for (const txid of ["a", "b"]) first.addFromWs({ txid, msg: "event", time: 5 });
  const second = new Notifications(host.app.platform);
  await second.init();
  const onSeen = (second.clbks.seen.badge = vi.fn());
  first.seen(["a"]);
  first.addFromWs({ txid: "c", msg: "event", time: 6 });
  second.wsBlock(host.app.platform.currentBlock + 1);
  const { storage } = await reload();
  expect(storage.notifications!.map(({ txid, seen }) => [txid, Boolean(seen)])).toEqual([
    ["c", false],
    ["b", false],
    ["a", true],
  ]);
  expect(onSeen).toHaveBeenCalledOnce();
});

test("missed notifications are loaded newest first, and nothing is requested without new blocks", async () => {
  const { controls, app } = host;
  const { missed } = sdk();
  await expect(missed.get(1)).rejects.toBe("currentblock");
  const height = controls.mine();
  const payments = [1, 2].map((coins) => {
    const payment = controls.giveCoins(alice.address, coins);
    controls.mine();
    return payment;
  });
  await loadHeight();
  const { block, notifications } = await missed.get(height);
  expect(block).toMatchObject({ msg: "newblocks", block: app.platform.currentBlock });
  expect(notifications!.map(({ txid }) => txid)).toEqual(payments.toReversed());
  expect(await missed.get(app.platform.currentBlock)).toEqual({
    block: { msg: "newblocks", block: app.platform.currentBlock, contentsLang: {}, contentsSubscribes: {} },
  });
  expect(controls.calls.filter(({ call }) => call === "getmissedinfo")).toHaveLength(1);
  host.signIn(null);
  await expect(missed.get(height)).rejects.toBe("address");
});
