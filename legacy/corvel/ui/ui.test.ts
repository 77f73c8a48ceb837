/*
 * Tests the screens through a host that is created anew for each test, with alice signed in. The
 * application's `load` is a mock, so opening a page only records the request. A test then plays
 * the part of that page: it reads `essenseData` from the last request and calls the callbacks in
 * it, which settles the promise that the screen returned. Dialogs, menus, messages and the
 * preloader are mocks too, and their recorded calls show what the user would have seen.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { accountFromKey } from "../../../devnet/accounts";
import { txidnodestorage } from "#entities/platform/node/index";
import { UserInfo } from "#entities/platform/records/index";
import type { hShare } from "../../display/index";
import { dialog, globalpreloader, menuDialog, sitemessage } from "../../toolkit/index";
import { alice, boris, openHost } from "../testHost";

// Vitest moves this call above the imports, so the screens and this test get the same mocks. The
// other exports of the toolkit stay real.
vi.mock("../../toolkit/index", async (original) => ({
  ...(await original<object>()),
  dialog: vi.fn(),
  menuDialog: vi.fn(),
  sitemessage: vi.fn(),
  globalpreloader: vi.fn(),
  successCheck: vi.fn(),
}));

let host: Awaited<ReturnType<typeof openHost>>;
beforeEach(async () => {
  vi.spyOn(console, "warn").mockImplementation(() => {});
  // The toolkit mocks live as long as the module, so calls from an earlier test would otherwise
  // show up in `lastCall` and in the counts.
  vi.clearAllMocks();
  host = await openHost();
  host.signIn(alice);
});
afterEach(() => host.end());

/** Returns the application's last request to open a page. */
const opened = () => vi.mocked(host.app.nav.api.load).mock.lastCall?.[0] as Record<string, any> | undefined;
/**
 * Read through the current `host` at each use, because `beforeEach` replaces the host.
 */
const ui = () => host.app.platform.ui;
const container = [] as ArrayLike<Element>;

// ---- captcha ----

test("a captcha is shown only for signed-in users and available proxies", async () => {
  const { app, controls, signIn } = host;
  const proxy = app.api.get.current()!.id;
  // Without a proxy id the lookup finds nothing, just as with an unknown id.
  await expect(ui().captcha("balance")).rejects.toBe("noproxy");
  await expect(ui().captcha("balance", undefined, { proxy: "unknown" })).rejects.toBe("noproxy");
  signIn(null);
  await expect(ui().captcha("balance", undefined, { proxy })).rejects.toBe("state");
  signIn(alice);
  // The refusals above came before any request to the proxy, so the preloader was never touched.
  expect(globalpreloader).not.toHaveBeenCalled();
  // An answer that is already done comes back from the first request, which is why no window is
  // open at the end.
  controls.answer("captcha", { id: "solved", done: true });
  expect(await ui().captcha("balance", undefined, { proxy })).toMatchObject({ id: "solved" });
  controls.fail("captcha");
  await expect(ui().captcha("balance", undefined, { proxy })).rejects.toBe("network");
  // The last call hides the preloader, although the request failed.
  expect(vi.mocked(globalpreloader).mock.lastCall).toEqual([false]);
  expect(opened()).toBeUndefined();
});

test("a new user gets free coins once after the second captcha, and the profile is published", async () => {
  const { app, controls } = host;
  // A fixed key that differs from alice's gives the same new account in each run.
  host.signIn(accountFromKey("77".repeat(32)));
  await app.api.wait.ready(); // waits until the proxy has sent a session
  // The window below enters the same text, so the second captcha counts as solved.
  controls.fixCaptcha("BIRD");
  const { captcha } = app.platform.sdk;
  // Stands in for the captcha window: it fetches a new captcha, solves it and hands the result to
  // `success`.
  vi.mocked(app.nav.api.load).mockImplementation(({ id, essenseData, clbk }) => {
    expect(id).toBe("captcha");
    const { getcapcha, success, fail, reason } = essenseData as Record<string, any>;
    expect(reason).toBe("registration");
    clbk!(null, { destroy() {} });
    void getcapcha().then(() =>
      captcha.make("BIRD", null, (_error, solved) => {
        success(solved);
        // The promise is already fulfilled, so this must not turn the result into a rejection.
        fail(); // called when the window closes
      }),
    );
  });
  const record = new UserInfo();
  record.name.set("newcomer");
  await app.Actions.addActionAndSendIfCan(record);
  const account = app.Actions.getCurrentAccount()!;
  const [action] = account.getActions("userInfo");
  // The steps depend on each other. The first round of processing finds no coins, so a block has
  // to be mined and the unspents loaded before the second round can use them. Another block and
  // another load follow before the action counts as completed.
  await account.updateUnspents();
  await action.processingWithIteractions(); // there are no coins yet
  controls.mine();
  await account.loadUnspents();
  await action.processingWithIteractions();
  controls.mine();
  await account.loadUnspents();
  expect([action.completed, account.getStatus()]).toEqual([true, "registered"]);
  // The second round must not ask for free coins again.
  expect(controls.calls.filter(({ call }) => call === "free/balance")).toHaveLength(1);
});

// ---- money ----

test("users can't donate to themselves, and the chat gets a message about a donation", async () => {
  // The chat fails here on purpose. The donation still has to resolve, because the payment was
  // made by then.
  const url = (host.app.platform.matrixchat.shareInChat.url = vi.fn(async () => {
    throw "matrixchat.core";
  }));
  const { donate } = ui().wallet;
  await expect(donate({ receiver: alice.address })).rejects.toBe("donateself");
  expect(opened()).toBeUndefined();
  // Not awaited yet: the promise stays pending until the test calls the page's `clbk`.
  const donation = donate({ receiver: boris.address, roomid: "!room" });
  const { essenseData, id } = opened()!;
  expect([id, essenseData]).toEqual(["donate", expect.objectContaining({ sender: alice.address, min: 0.5 })]);
  // This value comes back as the `node` parameter of the link that is sent to the chat.
  txidnodestorage.tx = "node";
  essenseData.clbk(5, "action", "tx", { send: true });
  expect(await donation).toMatchObject({ value: 5, txid: "tx", send: true });
  expect(url).toHaveBeenCalledExactlyOnceWith("!room", "merelin://i?stx=tx&node=node");
  // A guest has no address to send from. The test requires some reason for the rejection, but not
  // a particular one.
  host.signIn(null);
  await expect(donate({ receiver: boris.address })).rejects.toBeTruthy();
});

test.each(["send", "buy"] as const)(
  "the wallet opens to %s, closes once it is done, and tells the chat",
  async (action) => {
    const url = (host.app.platform.matrixchat.shareInChat.url = vi.fn(async () => {}));
    const paid = ui().wallet[action]({ address: boris.address, roomid: "!room", share: false });
    const close = vi.fn();
    // Hands over the window's container before the payment ends, so that the screen has something
    // to close afterwards.
    opened()!.clbk(null, { container: { close } });
    expect(opened()!.essenseData).toMatchObject({ action, api: true, class: "api", address: boris.address });
    opened()!.essenseData.sendclbk({ txid: "tx" });
    expect(await paid).toEqual({ txid: "tx" });
    expect(close).toHaveBeenCalledOnce();
    // With `share: false`, buying still posts the link to the room, while sending doesn't.
    expect(url).toHaveBeenCalledTimes(action === "buy" ? 1 : 0);
  },
);

test("paying for a post uses a hash time-locked payment, not a transfer", () => {
  host.app.platform.api.actions.htls("post");
  expect(opened()).toMatchObject({ id: "wallet", essenseData: { id: "post", action: "htls" } });
});

// ---- sharing ----

test("shared texts are cleaned, and the invitation parameter is removed from links", async () => {
  const { app } = host;
  // A simple replacement that knows only this test's parameter. What matters is that the screen
  // uses its result in both the link and the description.
  app.nav.api.history.removeParametersFromHref = (href) => href.replace("&ref=PAlice", "");
  const shared = (sharing?: object) =>
    ui().getSocialsharePostParams({ sharing, url: "https://site.example/post?s=1&ref=PAlice" });
  const url = "https://site.example/post?s=1";
  // Without shared texts the description is just the link, with no line break in front.
  expect(shared()).toMatchObject({ url, description: url, dontsave: true });
  const { description } = shared({ title: "Birds", text: { body: "<script>steal()</script>" } });
  expect(description).toMatch(/^Birds\n/);
  // One break ends the body and another precedes the link, so an empty line separates them.
  expect(description).toContain(`\n\n${url}`);
  expect(description).not.toContain("<script");
  const onPost = vi.fn();
  // Passes `dontsave: false` together with a video link to show that the link decides.
  ui().share({ videoLink: url, dontsave: false, onPost });
  // The editor opens from a timer, so the request isn't there right after the call.
  await vi.waitFor(() => expect(opened()).toMatchObject({ id: "share", essenseData: { dontsave: true } }));
  opened()!.essenseData.post();
  expect(onPost).toHaveBeenCalledOnce();
});

test("an action in the page's address runs, and a damaged one shows an error", () => {
  vi.spyOn(console, "error").mockImplementation(() => {});
  const ask = (search: string) => {
    // The action is read from the page's address, so replacing the global `location` is enough to
    // simulate a link.
    vi.stubGlobal("location", { search });
    return ui().externalFromCurrentUrl();
  };
  expect(ask("?s=1")).toBeUndefined();
  // Valid JSON without the needed fields is refused as well. The reason appears as a message, and
  // the result is undefined instead of true.
  expect(ask("?ext={}")).toBeUndefined();
  expect(vi.mocked(sitemessage).mock.lastCall).toEqual(["missing:address"]);
  // The request uses short names: the action "p" arrives as "pay", and `v` arrives as `value`.
  const request = encodeURIComponent(JSON.stringify({ a: "p", ad: boris.address, v: 1 }));
  expect(ask(`?ext=${request}`)).toBe(true);
  expect(opened()).toMatchObject({ href: "external", essenseData: { action: "pay", parameters: { value: 1 } } });
});

test("a new user sees the private key until it was shown once", () => {
  const { stored } = host;
  const key = `needshowkey_${alice.address}`;
  // The row with "true" has to come last, because the calls of `load` add up over the loop.
  // Damaged text counts as "false" and must not throw.
  for (const [text, count] of [
    ["damaged", 0],
    ["false", 0],
    ["true", 1],
  ] as const) {
    stored.set(key, text);
    const done = vi.fn();
    ui().showkeyafterregistration(done);
    // `done` runs in all three cases, whether or not the key page opens.
    expect(done).toHaveBeenCalledOnce();
    // The mocked dialog can't confirm anything, so one call here means that the page opened
    // directly, as it does outside mobile devices.
    expect(host.app.nav.api.load).toHaveBeenCalledTimes(count);
  }
  expect(opened()).toMatchObject({ href: "pkview", essenseData: { dumpkey: true } });
});

// ---- saved videos ----

test("a video is saved in the chosen quality, whose label is escaped", async () => {
  const { localshares, videos } = host.app.platform.sdk;
  // Has just the fields that saving reads, hence the cast.
  const post = { txid: "post", url: "peertube://videos.example/1" } as hShare;
  const done = vi.fn();
  const save = () => ui().saveShare(post, done);
  // Nothing is stored for the video yet, so this attempt ends with a message and also calls
  // `done`.
  save();
  expect(vi.mocked(sitemessage).mock.lastCall![0]).toContain("cannot find data");
  const file = { resolution: { id: 720, label: "<img src=x onerror=steal()>" }, fileDownloadUrl: "" };
  // The storage below holds this same object, so changing it between the calls of `save` moves the
  // video from live to untranscoded to ready.
  const original = { isLive: true, streamingPlaylists: [{ files: [] as object[] }] };
  videos.storage[post.url] = { link: post.url, meta: {}, data: { original: original as never } };
  save();
  original.isLive = false;
  save();
  // Two dialogs in this order: the live video is reported first, and then the one without files.
  expect(vi.mocked(dialog).mock.calls.map(([options]) => options!.html)).toEqual([
    expect.stringContaining("broadcast"),
    expect.stringContaining("transcoded"),
  ]);
  original.streamingPlaylists[0].files.push(file);
  save();
  // The label comes from outside, so its markup must not reach the menu as it is.
  const [item] = vi.mocked(menuDialog).mock.lastCall![0].items!;
  expect(item.text).not.toContain("<");
  // The first download ends as paused and the second one succeeds.
  const keep = vi.spyOn(localshares, "saveShare").mockRejectedValueOnce("paused").mockResolvedValueOnce();
  item.action!(() => {});
  await vi.waitFor(() => expect(keep).toHaveBeenCalledOnce());
  // `saveShare` is mocked and doesn't record the pause itself, so the test enters it with the
  // chosen quality.
  localshares.paused.post = 720;
  // The attempt without data has already called `done`, so its count has to start again for the
  // check below.
  done.mockClear();
  save(); // continues the download
  await vi.waitFor(() => expect(done).toHaveBeenCalledOnce());
  // The menu supplied 720 the first time and the paused entry the second time.
  for (const [saved, options] of keep.mock.calls) expect([saved, options!.resolutionId]).toEqual([post, 720]);
});

// ---- other screens ----

test("recommended videos have a stable order, without the current one and the user's own", () => {
  const video = (txid: string, address: string, tags: string[] = []) => ({ txid, address, tags }) as hShare;
  const seen = video("ab12", boris.address, ["birds"]);
  ui().recommendations(container, seen, { basecount: 2 });
  const { essenseData, href } = opened()!;
  expect([href, Object.keys(essenseData.loaders)]).toEqual([
    "recommendations",
    ["getrecomendedcontents", "gettopfeed"],
  ]);
  // The current video and alice's own one are dropped first. Of the remaining three, `basecount`
  // lets two through, so "3" is cut off.
  const found = [seen, video("own", alice.address), ...["1", "2", "3"].map((txid) => video(txid, boris.address))];
  expect(essenseData.filter(found).map(({ txid }: hShare) => txid)).toEqual(["1", "2"]);
  // Plain numbers can stand for posts, since sorting looks only at positions. The id "ab12" gives
  // 12, and 12, 112, 212 and 312 modulo 3 are 0, 1, 2 and 0. The first and last therefore come
  // first, in their old order.
  expect(essenseData.sorting([0, 1, 2, 3])).toEqual([0, 3, 1, 2]);
  // The same author makes 3 points out of 1, and the shared tag adds 3 more.
  expect(essenseData.points(video("4", boris.address, ["birds"]), 1)).toBe(6);
});

// Two pages are still too few, so the third row falls back to the feed. With three pages the
// middle one is the target, and the stored feed no longer matters.
test.each([
  [[], "", "index"],
  [[], "video", "index?video=1"],
  [["third", "second"], "best", "index?r=best"],
  [["third", "second", "first"], "best", "second"],
])("after the pages %j and the feed %j, the back button leads to %s", (pages, feed, href) => {
  host.stored.set("lentakey", feed);
  host.app.nav.backManager = { chain: pages.map((page) => ({ href: page })) };
  ui().goback();
  expect(host.app.nav.api.go).toHaveBeenCalledWith({ open: true, history: true, href });
});

test('the gallery opens at the first picture, and a closed permission dialog rejects with "cancel"', async () => {
  // An empty list opens nothing and returns false, while a single address is treated like a list
  // of one.
  expect(ui().images([])).toBe(false);
  expect(ui().images("a.png")).toBe(true);
  expect(opened()!.essenseData).toMatchObject({ initialValue: "a.png", images: [{ src: "a.png" }] });
  // Both objects name an app, and the second one has to win.
  const asked = ui().requestPermission({ app: "shop" }, { app: "game" });
  expect(opened()!.essenseData.app).toBe("game");
  // Plays the user closing the window. The caller gets "cancel" instead of the window's own word.
  opened()!.essenseData.fail("closed");
  await expect(asked).rejects.toBe("cancel");
});
