/** Protection against a proxy that lies: one of two proxies gives wrong answers, and it always answers first. */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { PROXIES_DISAGREE } from "#entities/platform/node/quorum";
import { firstRecord } from "#entities/platform/nodeFields";
import { Share, Transaction, type ChainRecord } from "#entities/platform/records/index";
import { createPostActions } from "../../api/postActions";
import { alice, boris, openHost } from "../../testHost";

let host: Awaited<ReturnType<typeof openHost>>;

beforeEach(async () => {
  vi.spyOn(console, "warn").mockImplementation(() => {});
  host = await openHost();
  host.controls.autoMine(false);
  host.controls.createAccount({ secret: alice.privateKey, name: "alice", coins: 5 });
  host.controls.createAccount({ secret: boris.privateKey, name: "boris", coins: 5 });
  host.signIn(alice);
  await host.app.Actions.prepare();
  host.app.Actions.addAccount(alice.address);
});
afterEach(() => host.end());

const publishSettings = (address: string, settings: object) => {
  host.controls.publish(address, "accSet", { d: JSON.stringify(settings) });
  host.controls.mine();
};
function post(m: string, txidEdit = ""): Share {
  const record = new Share("en");
  record.import({ c: "Mine", m, t: ["a"], s: { f: "2" }, txidEdit });
  return record;
}
/** Only the next request gets this answer. Later ones get the true settings. */
const lieAboutSettings = (settings: object) =>
  host.controls.answer("getaccountsetting", { d: JSON.stringify(settings) });

test("invented account settings are not published with the next change", async () => {
  const { app, controls } = host;
  publishSettings(alice.address, { pin: "post", paidsubscription: 10 });
  lieAboutSettings({ pin: "scam", paidsubscription: 0, cover: "https://evil.example/x" });
  const change = () => new Promise((done) => app.platform.sdk.user.accSetMy({ monetization: true }, done));
  expect(await change()).toBe(PROXIES_DISAGREE);
  await change();
  controls.mine();

  // settings that the account has signed need no second proxy
  await app.Actions.addAccount(alice.address).loadUnspents();
  await controls.stopProxy(1);
  const current = app.api.get.proxies()[0].id;
  await app.api.set.current(current);
  lieAboutSettings({ pin: "scam" });
  expect(await change()).toBe(PROXIES_DISAGREE);
  await change();
  await controls.startProxy(1);
  controls.mine();
  const { d } = firstRecord(await app.api.rpc("getaccountsetting", [alice.address]));
  expect(JSON.parse(String(d))).toEqual({ pin: "post", paidsubscription: 10, monetization: true, cover: "" });
});

test("settings can be changed with a single proxy, even if the last change is too old to be found", async () => {
  const { app, controls } = host;
  const change = (settings: object) => new Promise((done) => app.platform.sdk.user.accSetMy(settings, done));
  await change({ monetization: true });
  controls.mine();
  publishSettings(alice.address, { pin: "post" });
  await app.Actions.addAccount(alice.address).loadUnspents();
  await controls.stopProxy(1);
  expect(await change({ monetization: false })).toBe(PROXIES_DISAGREE);
  let now = 0;
  vi.spyOn(performance, "now").mockImplementation(() => (now += 2000)); // lets the search for the last change time out
  expect(await change({ monetization: false })).toBeNull();
  vi.restoreAllMocks();
});

test("an invented price is not used", async () => {
  publishSettings(boris.address, { paidsubscription: 1 });
  lieAboutSettings({ paidsubscription: 500 });
  const priceOf = (address: string) => host.app.platform.sdk.paidsubscription.getcondition(address);
  await expect(priceOf(boris.address)).rejects.toBeDefined();
  expect(await priceOf(boris.address)).toBe(1);
});

test("a payment that one proxy denies is not requested again", async () => {
  const { app, controls } = host;
  publishSettings(boris.address, { paidsubscription: 1 });
  app.platform.currentBlock = 100;
  const payments = [{ amount: 1e8, time: Math.floor(Date.now() / 1000) }];
  const check = () => app.platform.sdk.paidsubscription.checkvisibilityStrong(boris.address, true);
  for (const answer of [[], payments]) controls.answer("getfromtotransactions", answer);
  expect(await check()).toHaveProperty("result", "paid_success");
});

test("an invented text is not loaded into the editor for the user's own post", async () => {
  const { app, controls } = host;
  await app.api.set.current(app.api.get.proxies()[0].id);
  const id = (await app.Actions.addActionAndSendIfCan(post("True"))).transaction!;
  controls.mine();
  controls.lie(0, "getrawtransactionwithmessagebyid", ([post]: object[]) => [{ ...post, s: { f: "0" } }]);
  const explained = vi.spyOn(app.platform, "errorHandler").mockReturnValue("");
  await app.hsdk.share.load(id);
  const edit = () => createPostActions(app.platform).edit(app.hsdk.share.get(id)!);
  edit();
  await vi.waitFor(() => expect(explained).toHaveBeenCalled());
  expect(app.nav.api.load).not.toHaveBeenCalled();
  controls.clearFaults();
  edit();
  const opened = () => vi.mocked(app.nav.api.load).mock.lastCall?.[0].essenseData;
  await vi.waitFor(() => expect(opened()).toMatchObject({ share: { settings: { f: "2" }, caption: { v: "Mine" } } }));

  // with a single proxy, the account's signature is enough
  await controls.stopProxy(1);
  for (const m of ["True", "Made up"]) {
    vi.mocked(app.nav.api.load).mockClear();
    explained.mockClear();
    controls.lie(0, "getrawtransactionwithmessagebyid", ([post]: object[]) => [{ ...post, m }]);
    edit();
    await vi.waitFor(() => expect(m === "True" ? app.nav.api.load : explained).toHaveBeenCalled());
  }
  expect(app.nav.api.load).not.toHaveBeenCalled();
});

test("settings and posts can be edited with a single proxy after all coins were spent", async () => {
  const { app, controls } = host;
  const send = (record: ChainRecord) => app.Actions.addActionAndSendIfCan(record);
  const change = (settings: object) => new Promise((done) => app.platform.sdk.user.accSetMy(settings, done));
  expect(await change({ pin: "post" })).toBeNull();
  const transaction = (await send(post("First"))).transaction!;
  controls.mine();
  await send(post("Second", transaction));
  for (let i = 0; i < 12; i++) controls.mine();
  const account = app.Actions.addAccount(alice.address);
  await account.loadUnspents();
  const payment = new Transaction();
  payment.source.set([alice.address]);
  payment.reciever.set([{ address: boris.address, amount: account.actualBalance().total }]);
  payment.feemode.set("include");
  await send(payment);
  controls.giveCoins(alice.address, 1);
  controls.mine();
  await account.loadUnspents();
  expect(account.actualBalance().total).toBe(1);

  await controls.stopProxy(1);
  await app.hsdk.share.load(transaction);
  createPostActions(app.platform).edit(app.hsdk.share.get(transaction)!);
  const opened = () => vi.mocked(app.nav.api.load).mock.lastCall?.[0].essenseData;
  await vi.waitFor(() => expect(opened()).toMatchObject({ share: { message: { v: "Second" } } }));
  expect(await change({ monetization: true })).toBeNull();
});

test("an invented height is not used and doesn't hide the next block", async () => {
  const { app, controls } = host;
  const { platform } = app;
  await app.api.set.current(app.api.get.proxies()[0].id);
  controls.lie(0, "getnodeinfo", { height: 1e9, lastblock: { height: 1e9 } });
  platform.lasttimecheck = null;
  await platform.sdk.node.get.timepr();
  expect(platform.currentBlock).toBe(controls.mine(0));
  expect(await platform.sdk.node.get.verifyHeight(1e9)).toBe(controls.mine(0));
  expect(await platform.sdk.node.get.verifyHeight(controls.mine())).toBe(controls.mine(0));
});
