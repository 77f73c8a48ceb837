import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { Comment } from "#entities/platform/records/index";
import type { hComment } from "../../../display/index";
import { alice, answerOf, boris, openHost } from "../../testHost";
import { Comments } from "./comments";

let host: Awaited<ReturnType<typeof openHost>>;
let postId: string;
let commentId: string;
const sdk = () => host.app.platform.sdk;
beforeEach(async () => {
  host = await openHost();
  host.controls.autoMine(false);
  for (const { privateKey } of [alice, boris]) host.controls.createAccount({ secret: privateKey, name: privateKey[0] });
  postId = host.controls.publish(boris.address, "share", { c: "Birds", t: ["x"], l: "en" });
  host.controls.mine();
  const content = { postid: postId, parentid: "", answerid: "", msg: JSON.stringify({ message: "First" }) };
  commentId = host.controls.publish(boris.address, "comment", content);
  host.controls.mine();
  host.signIn(alice);
  await host.app.Actions.prepare();
  host.app.Actions.addAccount(alice.address);
});
afterEach(() => host.end());

const shown = async (): Promise<hComment[]> =>
  (await answerOf((done) => sdk().comments.getclear(postId, null, done)))[0];
const texts = async () => (await shown()).map(({ message }) => message);
const comment = (text: string) => {
  const made = new Comment(postId);
  made.message.set(text);
  return made;
};

/** Mines a block and waits until the queue has seen it. */
async function mine(): Promise<void> {
  host.controls.mine();
  await host.app.Actions.getAccounts()[alice.address].loadUnspents();
}

test("a new comment is listed at once, and stays listed when it is mined", async () => {
  expect(await texts()).toEqual(["First"]);
  const [error, record] = await answerOf((done) => sdk().comments.send(comment("Second"), done));
  expect([error, record.message]).toEqual([null, "Second"]);
  const [own, first] = await shown();
  expect([own, first]).toMatchObject([{ message: "Second", temp: true }, { message: "First" }]);
  await mine();
  const all = await shown();
  expect(all.map(({ message }) => message).toSorted()).toEqual(["First", "Second"]);
  expect(all.filter((one) => "temp" in one)).toEqual([]);

  const edit = Object.assign(comment("Third"), { id: own.id });
  await answerOf((done) => sdk().comments.send(edit, done));
  expect((await texts()).toSorted()).toEqual(["First", "Third"]);
  await mine();
  const removal = all.find(({ id }) => id === own.id)!.delete();
  expect((await answerOf((done) => sdk().comments.delete(removal, done)))[0]).toBeNull();
  expect((await shown()).find(({ id }) => id === own.id)!.deleted).toBe(true);
});

test("a comment that is edited twice shows the latest text", async () => {
  const send = (record: Comment) => answerOf((done) => sdk().comments.send(record, done));
  const [, { txid: id }] = await send(comment("Helo"));
  host.controls.mine(); // before the queue sees the block
  for (const text of ["Hello", "Hello!"]) expect((await send(Object.assign(comment(text), { id })))[0]).toBeNull();
  expect((await texts()).toSorted()).toEqual(["First", "Hello!"]);
  expect((await send(comment("Next")))[0]).toBeNull();
});

test("a comment that can't be sent reports an error code and is not queued", async () => {
  const withPicture = comment("Look");
  withPicture.images.set(["data:image/png;base64,AAAA"]);
  expect(await answerOf((done) => sdk().comments.send(withPicture, done))).toEqual(["imageerror"]);
  expect(await texts()).toEqual(["First"]);
  host.controls.fail("sendrawtransactionwithmessage", { error: 41 }, Infinity);
  const refused = await answerOf((done) => sdk().comments.send(comment("Second"), done));
  expect(refused).toEqual([41]);

  vi.spyOn(console, "error").mockImplementation(() => {});
  host.controls.fail("getcomments", { error: -32000 }, Infinity);
  const failure = expect.objectContaining({ code: -32000 });
  host.app.hsdk.comment.forget();
  expect(await answerOf((done) => sdk().comments.getclear(postId, "", done))).toEqual([null, failure]);
  expect(await answerOf((done) => sdk().comments.getbyid(commentId, done))).toEqual([failure]);
});

test("comments are loaded by id with their authors, and the latest ones without deleted ones", async () => {
  const [[first]] = await answerOf((done) => sdk().comments.getbyid(commentId, done, true));
  expect([first.message, sdk().comments.address(commentId)]).toEqual(["First", boris.address]);
  expect(host.app.hsdk.userInfo.get(boris.address)?.name).toBe("b");
  host.controls.answer("getlastcomments", [
    { id: "a", msg: "{}" },
    { id: "b", msg: "{}", deleted: true },
  ]);
  const [last] = await answerOf(sdk().comments.last);
  expect(last.map(({ id }: hComment) => id)).toEqual(["a"]);
  const asked = host.controls.calls.find(({ call }) => call === "getlastcomments");
  expect(asked!.body.parameters).toEqual(["20", "", "en"]);
});

test("a rating is counted at once, and not twice when it is mined", async () => {
  const ratings = async () => (await answerOf((done) => sdk().postscores.get(postId, done)))[0];
  expect(await ratings()).toEqual([]);
  await host.app.hsdk.share.load(postId);
  await host.app.Actions.addActionAndSendIfCan(host.app.hsdk.share.get(postId)!.upvote(5)!);
  expect(await ratings()).toMatchObject([{ address: alice.address, value: 5, temp: true }]);
  await mine();
  expect(await ratings()).toEqual([{ posttxid: postId, address: alice.address, value: 5 }]);
  await answerOf((done) => sdk().likes.get([postId], done));
  expect(host.app.hsdk.share.get(postId)!.myVal).toBe(5);
  host.signIn(null);
  expect(await answerOf((done) => sdk().likes.get([postId], done))).toEqual([]);
});

test("blocked comments are stored for each account, and merged across tabs", () => {
  const kept = new Map<string, string>();
  host.app.settings = {
    set: (address, name, text) => void kept.set(address + name, text),
    get: (address, name) => kept.get(address + name) ?? null,
  };
  sdk().comments.blocked.a = true;
  sdk().comments.saveblocked();
  const loaded = [boris, alice].map((account) => {
    host.signIn(account);
    sdk().comments.loadblocked();
    return sdk().comments.blocked;
  });
  expect(loaded).toEqual([{}, { a: true }]);

  const other = new Comments(host.app.platform);
  other.loadblocked();
  delete other.blocked.a;
  other.blocked.b = true;
  other.saveblocked();
  sdk().comments.blocked.c = true;
  sdk().comments.saveblocked();
  sdk().comments.loadblocked();
  expect(sdk().comments.blocked).toEqual({ b: true, c: true });
});
