import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { firstRecord } from "#entities/platform/nodeFields";
import { Subscribe, Unsubscribe } from "#entities/platform/records/index";
import { dialog } from "../../../toolkit/index";
import { alice, boris, openHost } from "../../testHost";

vi.mock("../../../toolkit/index", async (original) => ({
  ...(await original<object>()),
  dialog: vi.fn(() => ({})),
}));

const SEND = "sendrawtransactionwithmessage";
let host: Awaited<ReturnType<typeof openHost>>;
const user = () => host.app.platform.sdk.user;
const settingsOnChain = async () =>
  JSON.parse(String(firstRecord(await host.app.api.rpc("getaccountsetting", [alice.address])).d ?? "{}"));
const change = (settings: object) =>
  new Promise<unknown>((done) => user().accSetMy(settings, (error, record) => done(error ?? record)));

beforeEach(async () => {
  vi.spyOn(console, "warn").mockImplementation(() => {});
  vi.mocked(dialog).mockClear();
  host = await openHost();
  host.controls.autoMine(false);
  host.controls.createAccount({ secret: alice.privateKey, name: "alice", coins: 5 });
  host.signIn(alice);
  await host.app.Actions.prepare();
  host.app.Actions.addAccount(alice.address);
});
afterEach(async () => {
  await host.end();
  vi.restoreAllMocks();
});

test.each([
  ["without errors", undefined],
  ["even if the node delays the first one", { error: 28 }],
])("two successive changes of settings are both published, %s", async (_case, failure) => {
  host.controls.publish(alice.address, "accSet", { d: JSON.stringify({ pin: "post", monetization: true }) });
  host.controls.mine();
  if (failure) host.controls.fail(SEND, failure);
  const cover = "https://images.example/1";
  await Promise.all([change({ paidsubscription: 10 }), change({ cover, pin: undefined })]);
  const { accSet } = host.app.hsdk;
  await accSet.load(alice.address);
  expect(accSet.get(alice.address)).toMatchObject({ paidsubscription: 10, cover, temp: true });
  host.controls.mine();
  expect(await settingsOnChain()).toEqual({ pin: "post", monetization: true, paidsubscription: 10, cover });
  const old = host.app.Actions.getCurrentAccount()!.getActions("accSet", ({ rejectWait }) => Boolean(rejectWait));
  expect(old).toEqual([]); // otherwise it would replace the newer one
  await change({ pin: "" });
  host.controls.mine();
  expect(await settingsOnChain()).toMatchObject({ pin: "", paidsubscription: 10 });
});

test("a cover is uploaded before it is published, and nothing changes if the upload fails", async () => {
  const base64 = `data:image/png;base64,${Buffer.from("\x89PNG\r\n\x1a\n", "latin1").toString("base64")}`;
  host.controls.fail("up", { status: 400 });
  expect(await change({ cover: base64 })).toBe("imageerror");
  expect(host.app.Actions.getCurrentAccount()!.getActions("accSet")).toEqual([]);
  expect(await change({ cover: base64 })).toMatchObject({ cover: expect.stringMatching(/^http.*\/i\//) });
  host.signIn(null);
  expect(await change({ cover: "" })).toBe("actions_address");
});

/** Records what is deleted, in order. */
function watchDeletion() {
  const { app } = host;
  const log: unknown[] = [];
  const note = (what: string) => async (id?: any) => void log.push(id?.id ? [what, id.id] : what);
  app.platform.matrixchat.deactivateAccount = note("chat");
  app.peertubeHandler = { allServers: async () => [["a"], ["b"]], removeAccount: note("videos") } as any;
  const deleted = user().deleteaccount((stage) => log.push(stage));
  return { log, deleted };
}

test("an account is deleted from the chain first, then from the video servers and the chat", async () => {
  const { log, deleted } = watchDeletion();
  await deleted;
  const videos = ["videos", alice.address];
  expect(log).toEqual(["prepare", "removeMC", "removePeertube", videos, videos, "removeMatrix", "chat", undefined]);
  host.controls.mine();
  expect(await host.app.api.rpc("getuserprofile", [[alice.address]])).toEqual([]);
});

test.each<[string, unknown, () => unknown]>([
  ["the node asks to retry later", 28, () => host.controls.fail(SEND, { error: 28 }, 2)],
  ["the node rejects the transaction", 61, () => host.controls.fail(SEND, { error: 61 }, 2)],
  ["no node answers", "balance", () => host.controls.fail("txunspent", {}, Infinity)],
  [
    "all coins are locked",
    "actions_noinputs_wait",
    async () => {
      const { controls, signIn, app } = host;
      controls.publish(boris.address, "userInfo", { n: "boris", b: "[]" });
      controls.giveCoins(boris.address, 1);
      controls.mine();
      signIn(boris);
      await change({ pin: "post" });
      controls.mine();
      await app.Actions.getCurrentAccount()!.loadUnspents();
    },
  ],
])("if the chain refuses to delete an account, nothing else is deleted: %s", async (_case, reason, prepare) => {
  await prepare();
  const { log, deleted } = watchDeletion();
  await expect(deleted).rejects.toBe(reason);
  expect(log.filter((entry) => entry !== "removeMC")).toEqual(["prepare", undefined]);
  const waiting = host.app.Actions.getCurrentAccount()!.getActions("accDel", ({ isPending }) => isPending);
  expect(waiting).toEqual([]);
});

test("an account that signs in during the deletion of another one keeps its chat", async () => {
  const { log, deleted } = watchDeletion();
  host.app.peertubeHandler!.removeAccount = async () => host.signIn(boris);
  await deleted;
  expect(log).toEqual(["prepare", "removeMC", "removePeertube", "removeMatrix", undefined]);
});

test("following an author gives access to posts for followers at once, until the chain rejects it", async () => {
  const { app, controls } = host;
  const post = { address: boris.address, visibility: () => "sub" as const };
  const { checkvisibility } = app.platform.sdk.node.shares;
  const follow = (Kind: typeof Subscribe | typeof Unsubscribe) => {
    const record = new Kind();
    record.address.set(boris.address);
    return app.Actions.addActionAndSendIfCan(record).catch(() => {});
  };
  const settled = (isHidden: string | false) => vi.waitFor(() => expect(checkvisibility(post)).toBe(isHidden), 30_000);
  await user().get();
  expect(checkvisibility(post)).toBe("sub");
  controls.fail(SEND, { error: 61 }, 2); // for both proxies
  await follow(Subscribe);
  await settled("sub");
  await follow(Subscribe);
  expect(checkvisibility(post)).toBe(false);
  controls.mine();
  await app.Actions.getCurrentAccount()!.processing();
  await user().meUpdate();
  expect(checkvisibility(post)).toBe(false);
  await follow(Unsubscribe);
  await settled("sub"); // on a busy machine, the block may be noticed late
});

test("the account that invited the user is suggested once, and its name is escaped", async () => {
  const name = '<img src=x onerror="steal()">';
  const key = `${alice.address}subscribeRef`;
  host.controls.publish(boris.address, "userInfo", { n: name, i: 'javascript:"steal()', b: "[]" });
  host.controls.mine();
  host.stored.set(key, boris.address);
  const follow = (host.app.platform.api.actions.notificationsTurnOn = vi.fn());
  const callback = vi.fn();
  user().subscribeRef(callback);
  expect(callback).toHaveBeenCalledOnce();
  await vi.waitFor(() => expect(dialog).toHaveBeenCalled());
  const { html, success } = vi.mocked(dialog).mock.calls[0][0] as { html: string; success(): void };
  expect(html).toContain("&lt;img src=x");
  expect(html).not.toMatch(/<img|javascript/);
  success();
  expect(follow).toHaveBeenCalledWith(boris.address);
  expect(host.stored.has(key)).toBe(false);
});

test("guests have to register before an action, and deleted accounts can't act", async () => {
  const load = vi.mocked(host.app.nav.api.load);
  const act = vi.fn();
  user().stateAction(act);
  expect(act).toHaveBeenCalledOnce();
  host.signIn(null);
  user().stateAction(act, { text: "why" });
  const asked = vi.mocked(dialog).mock.calls[0][0] as Record<string, any>;
  expect(asked).toMatchObject({ html: "why", btn1text: "rcontinue", btn2text: "dcancel" });
  asked.success();
  const { id, essenseData } = load.mock.calls[0][0] as Record<string, any>;
  expect(id).toBe("registration");
  host.signIn(alice);
  essenseData.success();
  expect(act).toHaveBeenCalledTimes(2);
  host.controls.answer("getuserprofile", [{ address: alice.address, n: "alice", deleted: true }], 3);
  await host.app.hsdk.userInfo.load(alice.address, true, true);
  essenseData.success();
  expect(act).toHaveBeenCalledTimes(2);
});

test.each([1999, 2000])("an account with %i relations loads its followed and blocked accounts", async (count) => {
  host.controls.publish(alice.address, "blocking", { address: boris.address });
  host.controls.mine();
  const profile = firstRecord(await host.app.api.rpc("getuserprofile", [[alice.address]]));
  host.controls.answer("getuserprofile", [{ ...profile, subscribers_count: count - 1 }], Infinity);
  const own = await new Promise<any>((done) => void user().get(done, true));
  expect(own.relation(boris.address, "blocking")).toBeTruthy();
  host.signIn(null);
  expect(await new Promise((done) => void user().get(done))).toBeNull();
});

test("chat keys are needed once, for profiles without keys", async () => {
  const { keys } = host.app.platform.sdk;
  const outcome = (work: Promise<unknown>) =>
    work.then(
      () => "yes",
      (code: unknown) => code,
    );
  const outcomes = () => Promise.all([outcome(keys.need()), outcome(keys.haskeys())]);
  expect(await outcomes()).toEqual(["me", "me"]);
  await host.app.hsdk.userInfo.load(alice.address);
  expect(await outcomes()).toEqual(["exist", "yes"]);
  host.controls.answer("getuserprofile", [{ address: alice.address, n: "alice" }], 3);
  await host.app.hsdk.userInfo.load(alice.address, true, true);
  expect(await outcomes()).toEqual(["yes", "empty"]);
  host.signIn(null);
  expect(await outcomes()).toEqual(["state", "state"]);
});

test("earnings are in coins, and statistics are those of the requested account", async () => {
  host.controls.answer("getaccountearning", [{ address: alice.address, amount_posts: 150_000_000 }]);
  expect(await user().getaccountearning(alice.address)).toEqual({ amount_posts: 1.5 });
  const own = { address: alice.address, rating: 5 };
  host.controls.answer("getuserstatistic", [{ address: boris.address }, own]);
  const asked = user().mystatisticnov();
  host.app.platform.currentBlock = 1_500_000;
  expect(await asked).toEqual(own);
  const asks = host.controls.calls.filter(({ call }) => call === "getuserstatistic");
  expect(asks.at(-1)!.body.parameters).toEqual([[alice.address], 0, 79_700]);
  host.controls.fail("getuserstatistic");
  expect(await user().statistic(alice.address, 1)).toBeUndefined();
});
