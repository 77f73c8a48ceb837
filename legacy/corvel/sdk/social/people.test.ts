import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { UserState } from "../../../sdk/index";
import { alice, answerOf, boris, openHost } from "../../testHost";

let host: Awaited<ReturnType<typeof openHost>>;
const sdk = () => host.app.platform.sdk;
beforeEach(async () => void (host = await openHost()));
afterEach(() => host.end());

/** Loads the state of Boris's account from a node that answers with these fields. */
async function setState(state: object): Promise<void> {
  host.controls.answer("getuserstate", [{ address: boris.address, ...state }]);
  await host.app.hsdk.userState.load(boris.address, true);
}

test("profiles are returned by address, and an error is reported once", async () => {
  host.controls.createAccount({ secret: boris.privateKey, name: "boris" });
  const [people] = await answerOf((done) => sdk().users.get([boris.address, alice.address], done));
  expect(Object.entries(people)).toEqual([[boris.address, expect.objectContaining({ name: "boris" })]]);
  expect((await answerOf((done) => sdk().users.getone(boris.address, done)))[0].name).toBe("boris");
  expect((await answerOf((done) => sdk().users.getone("constructor", done)))[0]).toBeNull();
  host.controls.publish(boris.address, "userInfo", { n: "Bob", b: "[]" });
  host.controls.mine();
  const name = async () => (await answerOf((done) => sdk().users.getone(boris.address, done)))[0].name;
  expect(await name()).toBe("boris");
  host.app.hsdk.clear.all("userInfo", boris.address);
  expect(await name()).toBe("Bob");
  vi.spyOn(console, "warn").mockImplementation(() => {});
  host.controls.fail("getuserprofile", { error: -32000 }, 4);
  const answer = await answerOf((done) => sdk().users.getone(alice.address, done, true, true));
  expect(answer).toEqual([null, expect.objectContaining({ code: -32000 })]);
});

test.each<[string, Partial<UserState> & Record<string, unknown>, boolean]>([
  ["a reputation at the threshold", { reputation: -12 }, true],
  ["a reputation just above the threshold", { reputation: -11.9 }, false],
  ["many severe complaints", { flags: { 2: 7 }, postcnt: 7, likers_count: 10 }, true],
  ["as many light complaints", { flags: { 1: 7 }, postcnt: 7, likers_count: 10 }, false],
  ["many complaints per post", { flags: { 1: 6 }, likers_count: 100 }, true],
  ["many complaints about a popular author", { flags: { 1: 6 }, likers_count: 101, blockers_count: 99 }, false],
  ["many complaints about the first posts", { firstFlags: { 1: 21 }, likers_count: 20, regdate: 1 }, true],
])("an account is hidden or shown depending on its reputation and complaints: %s", async (_case, state, isBlocked) => {
  await setState(state);
  for (const account of [null, alice]) {
    host.signIn(account);
    expect(sdk().user.reputationBlocked(boris.address)).toBe(isBlocked);
    expect(sdk().user.reputationBlockedNotMe(boris.address)).toBe(isBlocked); // also for guests
  }
  host.signIn(boris);
  expect([sdk().user.reputationBlockedNotMe(), sdk().user.reputationBlockedMe()]).toEqual([false, isBlocked]);
});

test("external links of new accounts are hidden from everybody except their author", async () => {
  await setState({ reputation: 19 });
  const { hiddenComment } = sdk().user;
  const spam = { address: boris.address, message: "see https://shop.test/coins" };
  const own = { ...spam, message: "see merelin://post?s=1" };
  const seen = [null, alice, boris].map((account) => {
    host.signIn(account);
    return [spam, spam, spam, own].map(hiddenComment);
  });
  const hidden = [...Array(3).fill("hiddenCommentLabelLink"), false];
  expect(seen).toEqual([hidden, hidden, [false, false, false, false]]);
  expect(hiddenComment({ ...own, blck_cnt_cmt: 1 })).toBe("hiddenCommentLabel");
  host.signIn(null);
  await setState({ reputation: -0.5 });
  expect(hiddenComment({ ...own, scoreDown: 5 })).toBe("hiddenCommentLabel");
});

test("forbidden words in names are masked, and only the platform's accounts may use its names", () => {
  const { platform } = host.app;
  platform.bwdictionary.push("darn");
  const { maskNotAllowedName, isNotAllowedName } = sdk().user;
  expect(["D4a-rn", "darnж", "fine", "", undefined].map(maskNotAllowedName)).toEqual([
    "D4*-*n",
    "d***ж",
    "fine",
    "",
    "",
  ]);
  const pretender = { name: "Halvora_Team", address: boris.address };
  expect([isNotAllowedName(pretender), isNotAllowedName({ data: pretender })]).toEqual([true, true]);
  platform.whiteList.push(boris.address);
  expect(isNotAllowedName(pretender)).toBe(false);
  platform.whiteList.length = 0;
});

test('accounts are found by name regardless of case, and names like "constructor" are safe', async () => {
  host.controls.createAccount({ secret: boris.privateKey, name: "Boris" });
  const find = async (name: string | null) => (await answerOf((done) => sdk().users.addressByName(name, done)))[0];
  const asked = () => host.controls.calls.filter(({ call }) => call === "getuseraddress").length;
  expect(await Promise.all([alice.address, null, ""].map(find))).toEqual([alice.address, null, null]);
  sdk().users.nameaddressstorage.anna = "Panna";
  expect([await find("Anna"), asked()]).toEqual(["Panna", 0]);
  expect([await find("bORIS"), await find("constructor"), asked()]).toEqual([boris.address, null, 4]);

  host.app.map = { index: { href: "start" } };
  const owner = (name: string) => new Promise((done) => sdk().users.nameExist(name, done));
  const names = ["index", "start", "boris", "free", "toString"];
  const owners = ["hvrasystem", "hvrasystem", boris.address, undefined, undefined];
  expect(await Promise.all(names.map(owner))).toEqual(owners);
  host.controls.fail("getuseraddress", { error: -32000 }, 4);
  expect(await owner("free")).toBe(false);
});

test("the first mention is replaced by the result for all mentions", () => {
  const { replacePattern } = sdk().users;
  const show = (mentions: string[], extra?: string) => `<${mentions.join("|")}${extra}>`;
  expect(replacePattern("hi @ann and @bob_1, mail@x", show, "!")).toBe("hi< @ann| @bob_1!> and , mail@x");
  expect(replacePattern("@ann", () => "$&")).toBe("$&");
  expect(replacePattern("nobody", show)).toBe("nobody");
});

test("verified authors earn with their posts unless they have switched it off", async () => {
  const { app, controls } = host;
  const { checkMonetization } = sdk().users;
  controls.createAccount({ secret: boris.privateKey, name: "boris" });
  Object.assign(app, { monetization: true, boost: true });
  await sdk().users.get(boris.address);
  const may = async (monetization: unknown) => {
    controls.answer("getaccountsetting", { d: JSON.stringify({ monetization }) }, 2);
    app.hsdk.clear.all("accSet");
    return checkMonetization(boris.address);
  };
  expect(await checkMonetization(boris.address)).toBe(false);
  app.platform.real[boris.address] = true;
  expect([await may(true), await may(""), await may(false)]).toEqual([true, true, false]);
});
