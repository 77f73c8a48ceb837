import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { alice, boris, openHost } from "../testHost";
import { WSn } from "./socket";

let host: Awaited<ReturnType<typeof openHost>>;
let ws: WSn;
/** The texts of the toasts that were shown. */
const seen: string[] = [];
const callsOf = (method: string) => host.controls.calls.filter(({ call }) => call === method);

/** Opens a socket client that adds the text of each toast to `seen` instead of showing it. */
function openSocket(): WSn {
  const opened = new WSn(host.app.platform);
  const el = { nodeType: 1, querySelectorAll: () => [], classList: { add() {} } } as unknown as Element;
  opened.fastMessage = (html) => {
    seen.push(
      html
        .replace(/<[^>]*>/g, " ")
        .replace(/\s+/g, " ")
        .trim(),
    );
    return { id: "", el, html };
  };
  host.app.platform.ws = opened;
  opened.init();
  return opened;
}

beforeEach(async () => {
  vi.spyOn(console, "warn").mockImplementation(() => {});
  vi.spyOn(Math, "random").mockReturnValue(0); // the shortest delay before a reconnect
  seen.length = 0;
  host = await openHost();
  const { app, controls, signIn } = host;
  controls.autoMine(false);
  for (const [account, name] of [
    [alice, "Alice"],
    [boris, "Boris"],
  ] as const)
    controls.createAccount({ secret: account.privateKey, name });
  signIn(alice);
  app.options.device = "device";
  vi.spyOn(app.platform.matrixchat, "init").mockImplementation(() => {});
  await app.platform.sdk.node.get.timepr();
  await app.platform.sdk.notifications.init();
  ws = openSocket();
  await expect.poll(() => ws.connected).toEqual({ [alice.address]: true });
  await expect.poll(() => ws.loadingMissed).toBe(false);
});
afterEach(async () => {
  ws.destroy();
  await host.end();
  vi.restoreAllMocks();
});

test("notifications about payments, comments, ratings and followers are shown and listed once", async () => {
  const { app, controls } = host;
  const post = controls.publish(alice.address, "share", { c: "Birds", t: ["x"], l: "en" });
  const msg = JSON.stringify({ message: "<b>Fine</b>" });
  const comment = controls.publish(boris.address, "comment", { postid: post, msg });
  controls.mine();
  const payment = controls.giveCoins(alice.address, 2);
  const txinfo = (await app.api.rpc("getrawtransaction", [payment, 1])) as { vin: { address?: string }[] };
  txinfo.vin[0].address = boris.address;
  const play = vi.fn();
  vi.stubGlobal("ion", { sound: { play } });
  app.platform.focus = false;
  const toQueue = vi.spyOn(app.Actions.ws, "transaction");
  expect(ws.tempates._user({ name: "<img src=x>" })).toBe("‹img src=x>");
  const notifications = [
    { msg: "comment", mesType: "post", reason: "post", txid: comment, posttxid: post, addrFrom: boris.address },
    { msg: "event", mesType: "upvoteShare", txid: "rating", posttxid: post, upvoteVal: 5, addrFrom: boris.address },
    { msg: "event", mesType: "subscribe", txid: "follower", addrFrom: boris.address },
    { msg: "transaction", txid: payment, txinfo },
  ];
  for (const notification of [...notifications, ...notifications]) controls.notify("Alice", notification);
  await expect.poll(() => seen).toHaveLength(4);
  controls.mine();
  expect(seen.toSorted()).toEqual([
    "B Boris e13337 Fine reply",
    "B Boris subscribeUserMessage gotoprofileMessage",
    "B Boris upvoteShareMessage Birds + E13280 (1) 5",
    "B Boris userSent +2.00 NUVOT",
  ]);
  expect(app.platform.sdk.notifications.storage.notifications).toHaveLength(4);
  expect(play.mock.calls).toEqual(Array(4).fill(["water_droplet"]));
  await expect.poll(() => toQueue.mock.calls.map(([{ txid }]) => txid)).toEqual([payment]);
});

test("a new block makes cached answers outdated, even if they were just loaded", async () => {
  const { app, controls } = host;
  const feed = () =>
    new Promise((done) => app.platform.sdk.node.shares.hierarchical({}, ({ length }) => done(length), "clear"));
  expect(await feed()).toBe(0);
  controls.publish(boris.address, "share", { c: "Birds", t: ["x"], l: "en" });
  const height = controls.mine();
  await expect.poll(() => app.platform.currentBlock).toBe(height);
  expect(await feed()).toBe(1);
});

test("notifications that were missed while offline are loaded once, thirty of them with few requests", async () => {
  const { app, controls } = host;
  const posts = Array.from({ length: 15 }, (_, n) =>
    controls.publish(alice.address, "share", { c: `Birds ${n}`, t: ["x"], l: "en" }),
  );
  const rating = (n: number) => ({
    msg: "event",
    mesType: "upvoteShare",
    txid: `rating ${n}`,
    posttxid: posts[n % 15],
  });
  const missed = posts
    .concat(posts)
    .map((_, n) => ({ ...rating(n), upvoteVal: 5, addrFrom: boris.address, nblock: n }));
  controls.dropSockets();
  const height = controls.mine();
  controls.answer("getmissedinfo", [{ block: height }, ...missed]);
  await expect.poll(() => seen).toHaveLength(30);
  const { calls } = controls;
  const after = calls.slice(calls.findLastIndex(({ call }) => call === "getmissedinfo") + 1);
  expect(after.length).toBeLessThanOrEqual(5); // both proxies may be asked for profiles that are not loaded yet
  expect([app.platform.currentBlock, app.platform.sdk.notifications.storage.block]).toEqual([height, height]);
  await ws.getMissed(true);
  expect(callsOf("getmissedinfo")).toHaveLength(1); // no further request, since nothing is new
});

test("missed notifications are requested until a node answers, even after a reload", async () => {
  const { app, controls, stored } = host;
  const { notifications } = app.platform.sdk;
  const known = notifications.storage.block;
  const keptHeight = () => JSON.parse(stored.get(`${alice.address}notificationsv15`)!).block;
  controls.dropSockets();
  ws.connected = {};
  const follower = { msg: "event", mesType: "subscribe", txid: "follower", addrFrom: boris.address };
  controls.fail("getmissedinfo", { error: -5 }, 4); // two attempts with both proxies
  controls.mine();
  await expect.poll(() => ws.connected).toEqual({ [alice.address]: true });
  await expect.poll(() => callsOf("getmissedinfo")).toHaveLength(2);
  await expect.poll(() => ws.loadingMissed).toBe(false);
  const height = controls.mine();
  await expect.poll(() => callsOf("getmissedinfo")).toHaveLength(4);
  await expect.poll(() => notifications.storage.block).toBe(height);
  expect(keptHeight()).toBe(known);

  controls.answer("getmissedinfo", [{ block: height + 1 }, follower]);
  controls.mine();
  await expect.poll(() => seen).toHaveLength(1);
  expect(callsOf("getmissedinfo").map(({ body }) => body.parameters[1])).toEqual(Array(5).fill(known));
  await expect.poll(keptHeight).toBe(height + 1);
});

test("missed notifications are requested at the start if sockets are blocked", async () => {
  ws.destroy();
  const follower = { msg: "event", mesType: "subscribe", txid: "follower", addrFrom: boris.address };
  host.controls.answer("getmissedinfo", [{ block: host.controls.mine() }, follower]);
  vi.stubGlobal("WebSocket", class extends EventTarget {});
  ws = openSocket();
  await expect.poll(() => seen).toEqual(["B Boris subscribeUserMessage gotoprofileMessage"]);
});

test("changed proxy settings cause one reconnect, and a sign-out closes the socket and drops notifications", async () => {
  const { app, controls } = host;
  const proxy = app.api.get.current()!;
  proxy.changed({ host: proxy.host, ports: { wss: proxy.wss } });
  await expect.poll(() => ws.connected).toEqual({ [alice.address]: true });
  const follower = (n: number) => ({ msg: "event", mesType: "subscribe", addrFrom: boris.address, n });
  controls.notify("Alice", follower(1));
  await expect.poll(() => seen).toHaveLength(1);
  expect(callsOf("register")).toHaveLength(2);

  controls.delay("getuserprofile", 50);
  app.hsdk.clearStorageAndObjects();
  ws.messageHandler(follower(2)); // still loading at the sign-out
  ws.destroy();
  proxy.changed({ host: proxy.host });
  await new Promise((done) => setTimeout(done, 200));
  controls.notify("Alice", follower(3));
  await new Promise((done) => setTimeout(done, 100));
  expect([seen.length, ws.connected, proxy.clbks.changed]).toEqual([1, {}, {}]);
});

test("a late notification for another account is neither shown nor stored", async () => {
  const { app, controls, signIn } = host;
  const follower = (txid: string) => ({ msg: "event", mesType: "subscribe", addrFrom: boris.address, txid });
  controls.delay("getuserprofile", 50);
  app.hsdk.clearStorageAndObjects();
  const load = vi.spyOn(app.hsdk.userInfo, "load");
  ws.messageHandler(follower("loading"));
  signIn(boris);
  ws.messageHandler({ ...follower("late"), addr: alice.address });
  await app.hsdk.userInfo.load(boris.address); // notifications about unknown accounts are not shown
  await Promise.allSettled(load.mock.results.map(({ value }) => value));
  await new Promise((done) => setTimeout(done));
  expect(seen).toEqual([]);
  signIn(alice);
  ws.messageHandler({ ...follower("own"), addr: alice.address });
  await expect.poll(() => seen).toHaveLength(1);
  expect(app.platform.sdk.notifications.storage.notifications).toMatchObject([{ txid: "own" }]);
});

test("a notification whose post can't be loaded doesn't block the next ones", async () => {
  const { controls } = host;
  const post = controls.publish(alice.address, "share", { c: "Birds", t: ["x"], l: "en" });
  const msg = JSON.stringify({ message: "Fine" });
  const txid = controls.publish(boris.address, "comment", { postid: post, msg });
  controls.mine();
  controls.fail("getrawtransactionwithmessagebyid", { error: -5 }, 2);
  ws.messageHandler({ msg: "comment", reason: "answer", txid, posttxid: post, addrFrom: boris.address });
  await expect.poll(() => seen).toEqual(["B Boris e13338 Fine reply"]);

  controls.fail("getrawtransactionwithmessagebyid", { error: -5 }, 2);
  const done = vi.fn();
  const rating = { msg: "event", mesType: "upvoteShare", posttxid: "gone", upvoteVal: 5, addrFrom: boris.address };
  ws.messageHandler(rating, done);
  await expect.poll(() => done.mock.calls).toHaveLength(1);
  controls.fail("getmissedinfo", { error: -5 }, 2);
  controls.mine();
  await expect(ws.getMissed(true)).rejects.toMatchObject({ code: -5 });
  expect([seen.length, ws.loadingMissed]).toEqual([1, false]);
});
