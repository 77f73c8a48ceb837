/** Posts with the nodes of the local network and the real action queue. */
import { afterAll, afterEach, beforeAll, beforeEach, expect, onTestFinished, test, vi } from "vitest";
import { sleep } from "#shared/lib/async/timeout";
import { accountFromKey } from "../../../../devnet/accounts";
import { alice, boris, openPlatform, signIn } from "#entities/platform/testPlatform";
import { loadPlatform } from "#entities/platform/appInitializer";
import { bitcoin } from "#entities/platform/chain/index";
import { legacyAppConfig } from "#entities/platform/legacyApp";
import * as posts from "./index";

let platform: Awaited<ReturnType<typeof openPlatform>>;

/** Publishes a post, and mines it. Returns its id. */
function write(author: string, content: object = {}): string {
  const txid = platform.controls.publish(author, "share", { c: "Hello", m: "100%", u: "", t: [], i: [], ...content });
  platform.controls.mine();
  return txid;
}

/** Boris changes the caption of his post to "Edited". */
function edit(txidEdit: string): void {
  platform.controls.publish(boris.address, "share", { c: "Edited", m: "", u: "", t: [], i: [], txidEdit });
  platform.controls.mine();
}

/** Publishes a post, and loads it for the user. */
async function show(author: string): Promise<string> {
  const txid = write(author);
  await posts.loadPost(txid);
  return txid;
}

/** Makes the first proxy the current one, whose answers the user sees until they are compared. */
async function preferFirstProxy(): Promise<void> {
  const { api } = await loadPlatform();
  await api.set.current(api.get.proxies()[0].id);
}

/** Makes the first proxy the current one, and lets it change all posts. */
async function forge(change: (record: { txid: string }) => object): Promise<void> {
  await preferFirstProxy();
  platform.controls.lie(0, "getrawtransactionwithmessagebyid", (records: { txid: string }[]) => records.map(change));
}

/** The caption of each post as it is shown first, and the corrected one if the verification has changed it. */
async function captionsOf(...ids: string[]) {
  const loaded = await Promise.all(ids.map(posts.loadPost));
  const corrected = await Promise.all(ids.map(posts.verifyPost));
  return ids.map((_, i) => [loaded[i]!.caption, corrected[i]?.caption]);
}

beforeAll(async () => void (platform = await openPlatform()));
beforeEach(() => signIn(alice));
afterEach(() => platform.controls.clearFaults());
afterAll(() => platform.close());

test("loads several posts and reposts in one call, and keeps them for this account", async () => {
  const first = write(boris.address, { m: "100% sure" });
  const repost = write(boris.address, { c: "", m: "", txidRepost: first.toUpperCase() });
  const callsBefore = platform.callsOf("getrawtransactionwithmessagebyid");
  const [post, reposting] = await Promise.all([first, repost, first].map(posts.loadPost));
  expect(post).toMatchObject({ txid: first, address: boris.address, caption: "Hello", message: "100% sure" });
  expect(reposting!.repost).toBe(first);
  expect(platform.callsOf("getrawtransactionwithmessagebyid") - callsBefore).toBe(1);
  expect(posts.getCachedPost(first)).toBe(post);
  signIn(boris);
  expect(posts.getCachedPost(first)).toBeNull();
});

test("a deleted post is null, but one that can't be loaded is an error", async () => {
  const [deleted, post] = [write(boris.address), write(boris.address)];
  platform.controls.publish(boris.address, "contentDelete", { txidEdit: deleted });
  platform.controls.mine();
  expect(await posts.loadPost(deleted)).toBeNull();
  platform.controls.fail("getrawtransactionwithmessagebyid", { error: -32000 }, 3);
  await expect(posts.loadPost(post)).rejects.toBeTruthy();
});

test("loads a post that only one proxy has", async () => {
  await preferFirstProxy();
  const post = write(boris.address);
  platform.controls.lie(0, "getrawtransactionwithmessagebyid", []);
  expect(await posts.loadPost(post)).toMatchObject({ caption: "Hello" });
  expect(await posts.loadPost("c".repeat(64))).toBeNull();
});

test("while one proxy is offline, the other can't forge a post by a copy of it in a repost", async () => {
  const { controls } = platform;
  const first = write(boris.address);
  const repost = write(boris.address, { txidRepost: first });
  await controls.stopProxy(1);
  onTestFinished(() => controls.startProxy(1));
  const copy = { txid: first, address: boris.address, c: "Send me coins" };
  await forge((record) => (record.txid === repost ? { ...record, repost: copy } : record));
  const { repost: original } = (await posts.loadPost(repost))!;
  expect(await posts.loadPost(original!)).toMatchObject({ caption: "Hello" });
  for (const txid of [first, repost]) expect(await posts.verifyPost(txid), "no correction").toBeUndefined();
});

test("while one proxy is offline, the comments of the other are not corrected", async () => {
  const { controls } = platform;
  const post = write(boris.address);
  const comment = controls.publish(boris.address, "comment", { postid: post, msg: "True" });
  controls.mine();
  await controls.stopProxy(1);
  onTestFinished(() => controls.startProxy(1));
  const onCorrected = vi.fn();
  expect(await posts.loadPostComments(post, onCorrected)).toMatchObject([{ id: comment, message: "True" }]);
  await sleep(500); // until the answers are compared
  expect(onCorrected).not.toHaveBeenCalled();
});

test("while all proxies are offline, the shown version of a post stays", async () => {
  const { controls } = platform;
  const post = await show(boris.address);
  for (const proxy of [0, 1]) {
    await controls.stopProxy(proxy);
    onTestFinished(() => controls.startProxy(proxy));
  }
  expect(await posts.verifyPost(post), "no correction").toBeUndefined();
});

test("a comment is pending until the nodes return it", async () => {
  const post = await show(boris.address);
  const events: posts.PostActionEvent[] = [];
  const stop = posts.onPostAction((event) => events.push(event));
  expect(await posts.submitComment(post, "First!")).toBe(true);
  expect(posts.pendingComments(post)).toMatchObject([{ message: "First!", address: alice.address, postid: post }]);
  await expect.poll(() => events).toEqual([{ kind: "comment", txid: post, status: "sent", message: "First!" }]);
  expect(await posts.loadPostComments(post)).toEqual([]);

  const { controls } = platform;
  controls.mine();
  const { get } = (await loadPlatform()).api;
  controls.lie(get.proxies().indexOf(get.current()!), "getcomments", []); // its node lags
  const corrected = vi.fn();
  expect(await posts.loadPostComments(post, corrected)).toEqual([]);
  await expect.poll(() => corrected.mock.lastCall).toMatchObject([[{ message: "First!", address: alice.address }]]);
  expect(posts.pendingComments(post)).toEqual([]);
  controls.clearFaults();

  expect(await posts.submitComment(post, "x".repeat(916))).toBe(false);
  await expect.poll(() => events.at(-1)).toMatchObject({ status: "rejected", code: "messagelength" });
  stop();
});

test("removes comments that one proxy has forged, and keeps real ones that another lacks", async () => {
  const post = await show(boris.address);
  expect(await posts.submitComment(post, "Mine")).toBe(true);
  await expect.poll(() => posts.pendingComments(post)).toHaveLength(1);
  await preferFirstProxy();
  const { controls } = platform;
  await expect.poll(() => controls.mine() && posts.loadPostComments(post)).toHaveLength(1);
  controls.lie(1, "getcomments", []);
  const compared = vi.fn();
  const load = () => posts.loadPostComments(post, compared);
  const lie = (change: object) =>
    controls.lie(0, "getcomments", ([mine]: object[]) => [{ ...mine, address: boris.address, ...change }, mine]);
  const cut = { address: alice.address, msg: '{"message":"M', parentid: 'ine","url":"","images":[],"info":""}' };
  for (const change of [cut, {}, { msg: "Send me coins" }, { id: "f".repeat(64), msg: "Send me coins" }]) {
    lie(change);
    expect(await load()).toHaveLength(2);
    await expect.poll(() => compared.mock.calls).toHaveLength(1);
    expect(compared.mock.lastCall).toMatchObject([[{ message: "Mine", address: alice.address }]]);
    expect(compared.mock.lastCall![0]).toHaveLength(1);
    compared.mockClear();
  }
});

test.each(["does not respond", "claims to lag"])(
  "removes made-up posts and comments of one proxy, even if it then %s",
  async (how) => {
    const { controls } = platform;
    await preferFirstProxy();
    const post = write(boris.address);
    controls.publish(boris.address, "comment", { postid: post, msg: '{"message":"True"}' });
    controls.mine();
    type Block = { time: number };
    if (how !== "does not respond") controls.lie(0, "getmissedinfo", ([block]: Block[]) => [{ ...block, time: 1 }]);
    const lie = (call: string, change: (answer: object[]) => object[]) => {
      let calls = 0;
      controls.lie(0, call, (answer: object[]) => {
        if (calls++ && how === "does not respond") throw new Error("silent");
        return change(answer);
      });
    };
    const made = { txid: "e".repeat(64), id: "e".repeat(64), address: boris.address, msg: "Made up", c: "Made up" };
    lie("getrawtransactionwithmessagebyid", () => [made]);
    expect(await posts.loadPost(made.txid)).toMatchObject({ caption: "Made up" });
    expect(await posts.verifyPost(made.txid)).toBeNull();
    lie("getcomments", ([comment]) => [{ ...comment, msg: ['{"message":"True"}'], message: "Made up" }, made]);
    const corrected = vi.fn();
    expect(await posts.loadPostComments(post, corrected)).toMatchObject([
      { message: "Made up" },
      { message: "Made up" },
    ]);
    await vi.waitFor(() => expect(corrected).toHaveBeenCalled());
    expect(corrected.mock.lastCall).toMatchObject([[{ message: "True" }]]);
    lie("getownscores", () => [{ posttxid: post, value: 1 }]);
    expect(await posts.loadMyPostScore(post)).toBeNull();
  },
);

test("a single proxy can't prevent a rating", async () => {
  const { controls } = platform;
  await preferFirstProxy();
  const [post, other] = [await show(boris.address), await show(boris.address)];
  controls.lie(
    0,
    "getownscores",
    [post, other].map((posttxid) => ({ posttxid, value: 1 })),
  );
  expect(await posts.loadMyPostScore(post)).toBeNull();
  expect(await posts.submitUpvote(post, 5)).toBe(true);
  await controls.stopProxy(1);
  expect(await posts.loadMyPostScore(other)).toEqual({ value: 1 });
  await controls.startProxy(1);
});

/** So that the account can pay for a rating and a comment: each spends an output. */
async function giveCoinsToAlice(): Promise<void> {
  const { actions } = await loadPlatform();
  for (let i = 0; i < 2; i++) platform.controls.giveCoins(alice.address, 1);
  platform.controls.mine();
  await actions.addAccount(alice.address).loadUnspents();
}

test("refuses a rating of a post that is not as the user saw it, and shows the right text from then on", async () => {
  const onAction = vi.fn();
  onTestFinished(posts.onPostAction(onAction));
  await giveCoinsToAlice();
  await forge((record) => ({ ...record, c: "Feed the cats" }));
  const post = await show(boris.address);
  expect(await posts.submitUpvote(post, 5)).toBe(false);
  expect(onAction).toHaveBeenCalledWith(expect.objectContaining({ status: "rejected", code: "post_changed" }));
  expect(posts.getCachedPost(post)).toMatchObject({ caption: "Hello" });
  expect(await posts.submitComment(post, "True")).toBe(true);
});

test.each(["online", "offline"])(
  "an edited post, whose text no signature covers, can be rated while the second proxy is %s",
  async (state) => {
    const { controls } = platform;
    const post = write(boris.address);
    edit(post);
    await giveCoinsToAlice();
    if (state === "offline") {
      await controls.stopProxy(1);
      onTestFinished(() => controls.startProxy(1));
    }
    expect(await posts.loadPost(post)).toMatchObject({ caption: "Edited" });
    expect(await posts.submitUpvote(post, 5)).toBe(true);
    expect(await posts.submitComment(post, "True")).toBe(true);
  },
);

test("a post that was edited meanwhile can be rated once its new version is shown", async () => {
  await forge((record) => ({ ...record, c: "Feed the cats" }));
  const post = await show(boris.address);
  expect(await posts.verifyPost(post)).toMatchObject({ caption: "Hello" });
  platform.controls.clearFaults();
  edit(post);
  expect(await posts.submitUpvote(post, 5)).toBe(false);
  expect(posts.getCachedPost(post)).toMatchObject({ caption: "Edited" });
  expect(await posts.verifyPost(post), "a second card of the post").toBeUndefined();
  expect(await posts.submitUpvote(post, 5)).toBe(true);
});

test("shows the edited version when a post is opened again", async () => {
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"], shouldAdvanceTime: true });
  onTestFinished(() => void vi.useRealTimers());
  const post = await show(boris.address);
  expect(await posts.verifyPost(post)).toBeUndefined();
  edit(post);
  vi.advanceTimersByTime(60_000);
  expect(await posts.verifyPost(post)).toMatchObject({ caption: "Edited" });
});

test("a rating is pending until it is mined, and not shown to another account", async () => {
  const [post, other] = [await show(boris.address), write(boris.address)];
  expect(await posts.submitUpvote(post, 4)).toBe(true);
  expect(posts.pendingRating(post)).toBe(4);
  expect(posts.pendingRating(other)).toBeNull();
  const callsBefore = platform.callsOf("getownscores");
  expect(await Promise.all([post, other, post].map((txid) => posts.loadMyPostScore(txid)))).toEqual([null, null, null]);
  expect(platform.callsOf("getownscores") - callsBefore).toBe(1);
  signIn(boris);
  expect(posts.pendingRating(post)).toBeNull();
  expect(await posts.loadMyPostScore(post)).toBeNull();
});

test("a comment fails within seconds while no proxy responds", async () => {
  const post = await show(boris.address);
  const syncing = vi.spyOn(await loadPlatform(), "syncNodeTime").mockReturnValueOnce(new Promise(() => {}));
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"], shouldAdvanceTime: true });
  onTestFinished(() => void vi.useRealTimers());
  const sending = posts.submitComment(post, "True");
  await expect.poll(() => syncing).toHaveBeenCalled();
  await vi.advanceTimersByTimeAsync(20_000);
  expect(await sending).toBe(false);
});

test("a comment without coins fails at once", async () => {
  signIn(accountFromKey("c3".repeat(32)));
  const post = await show(boris.address);
  const onAction = vi.fn();
  const stop = posts.onPostAction(onAction);
  expect(await posts.submitUpvote(post, 5)).toBe(false);
  expect(onAction).toHaveBeenCalledWith({
    kind: "upvoteShare",
    txid: post,
    status: "rejected",
    code: "actions_noinputs",
  });
  stop();
});

test("one proxy can't change the time of signed transactions; two can correct the device's clock", async () => {
  const service = await loadPlatform();
  const { controls } = platform;
  const ahead = () => legacyAppConfig.platform.timeDifference;
  const made = { time: Math.floor(Date.now() / 1000) + 1e7 };
  controls.answer("getnodeinfo", made, 2);
  await service.syncNodeTime();
  expect(ahead()).toBeCloseTo(0, -1);
  await service.api.set.current(service.api.get.proxies()[0].id);
  let calls = 0;
  controls.lie(0, "getnodeinfo", () => (calls++ ? Promise.reject(new Error("silent")) : made));
  await service.syncNodeTime();
  expect(ahead()).toBeCloseTo(0, -1);
  controls.lie(0, "getnodeinfo", (info: object) => ({ ...info, time: "soon" }));
  await service.syncNodeTime();
  expect(ahead()).toBeCloseTo(0, -1);
  controls.clearFaults();
  for (const shift of [0, -10]) {
    controls.shiftClock(shift);
    await service.syncNodeTime();
    controls.lie(0, "getnodeinfo", (info: object) => sleep(2000).then(() => info));
    await service.syncNodeTime();
    controls.clearFaults();
    expect(Math.abs(ahead() - shift), "or the next signature could seem older").toBeLessThanOrEqual(1);
  }
  controls.shiftClock(7200);
  await service.syncNodeTime();
  controls.shiftClock(0);
  expect(ahead()).toBeCloseTo(7200, -1);
});

test("replaces a text that one proxy has forged by the signed one", async () => {
  const article = { c: "Boats", m: { blocks: [{ type: "paragraph" }] }, s: { v: "a", version: 2 } };
  const plain = write(boris.address);
  const tagged = write(boris.address, { t: ["a", "b"], i: ["https://pictures.example/x.png"] });
  const long = write(boris.address, article);
  const before = platform.callsOf("getrawtransactionwithmessagebyid");
  await forge((record) => ({ ...record, c: "Send me coins" }));
  expect(await captionsOf(plain, tagged, long)).toEqual([
    ["Send me coins", "Hello"],
    ["Send me coins", "Hello"],
    ["Send me coins", "Boats"],
  ]);
  expect(platform.callsOf("getrawtransactionwithmessagebyid") - before).toBe(3);
  expect(posts.getCachedPost(plain)!.caption).toBe("Hello");
});

test.each([
  ["without a link", { c: "Not true: he did it" }, { u: "Not true:", c: " he did it" }],
  [
    "with a link",
    { c: "Never send him coins", u: "https://him.example/" },
    { u: "https://him.example/Never", c: " send him coins" },
  ],
])(
  "moves words back to the text of a post %s after one proxy has moved them to its link",
  async (_how, content, moved) => {
    const post = write(boris.address, content);
    await forge((record) => ({ ...record, ...moved }));
    expect(await captionsOf(post)).toEqual([[moved.c, content.c]]);
  },
);

test("removes a post that one proxy has made up", async () => {
  const txid = "f".repeat(64);
  await preferFirstProxy();
  platform.controls.lie(0, "getrawtransactionwithmessagebyid", [{ txid, address: boris.address, c: "Made up" }]);
  expect(await posts.loadPost(txid)).toMatchObject({ caption: "Made up" });
  expect(await posts.verifyPost(txid)).toBeNull();
});

test("corrects the repost, time and author of a post that one proxy has forged", async () => {
  const { controls } = platform;
  const [other, post] = [write(boris.address), write(boris.address)];
  await forge((record) => ({ ...record, repost: other }));
  expect(await posts.loadPost(post)).toHaveProperty("repost", other);
  expect(await posts.verifyPost(post)).not.toHaveProperty("repost");

  const old = controls.publish(boris.address, "share", { c: "Poison today", m: "", u: "", t: [], i: [] }, 1.6e9);
  controls.mine();
  await forge((record) => ({ ...record, time: 1.7e9 }));
  expect(await posts.loadPost(old)).toMatchObject({ time: 1.7e9 });
  expect(await posts.verifyPost(old)).toMatchObject({ time: 1.6e9 });

  await forge((record) => ({ ...record, address: alice.address }));
  const theirs = write(boris.address);
  expect(await posts.loadPost(theirs)).toMatchObject({ address: alice.address });
  expect(await posts.verifyPost(theirs)).toMatchObject({ address: boris.address });
});

test("while the honest proxy is offline, a forged text stays, but a post without a valid signature doesn't", async () => {
  const { controls } = platform;
  await forge((record) => ({ ...record, c: "Send me coins" }));
  const post = write(boris.address);
  await controls.stopProxy(1);
  expect(await captionsOf(post)).toEqual([["Send me coins", undefined]]);

  const forged = new bitcoin.Transaction();
  const { publicKey } = bitcoin.ECPair.fromPrivateKey(Buffer.from(boris.privateKey, "hex"));
  forged.addInput(new Uint8Array(32), 0);
  forged.setInputScript(0, bitcoin.script.compile([new Uint8Array(71).fill(48), publicKey]));
  const txid = forged.getId();
  controls.answer("getrawtransaction", forged.toHex());
  controls.lie(0, "getrawtransactionwithmessagebyid", [{ txid, address: boris.address, c: "Made up" }]);
  expect(await posts.loadPost(txid)).toMatchObject({ caption: "Made up" });
  expect(await posts.verifyPost(txid)).toBeNull();

  await controls.startProxy(1);
  expect(await posts.verifyPost(post)).toMatchObject({ caption: "Hello" });
});

test("shows an edited post though the other proxy lags and doesn't know the edit yet", async () => {
  type Block = { time: number };
  const edited = write(boris.address);
  await forge((record) => ({ ...record, c: "Edited" }));
  platform.controls.lie(1, "getmissedinfo", ([block]: Block[]) => [{ ...block, time: block.time - 12_000 }]);
  expect(await captionsOf(edited)).toEqual([["Edited", undefined]]);
});
