import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { alice, boris, openHost } from "../../testHost";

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

test("new blocks increase the counters, and a feed knows whether it has new posts", () => {
  const { newmaterials, sharesObserver } = sdk();
  const { platform } = host.app;
  platform.currentBlock = 100;
  callbackResult(sharesObserver.init);
  sharesObserver.view("index", 10, 5);
  sharesObserver.view("saved", 10, 5);
  expect(["index", "video", "saved"].map(sharesObserver.hasnew)).toEqual([false, true, true]);
  const contentsLang = { share: { en: 2, ru: 50 }, video: { en: 3 } };
  newmaterials.update({ sharesSubscr: 1, sharesLang: { en: 0 }, contentsLang });
  newmaterials.update({ jury: 0 });
  expect(newmaterials.storage).toEqual({ sub: 1, index_sub: 1, video: 3, article: 0, common: 5, index: 5, jury: 0 });
  expect(sharesObserver.hasnew("index")).toBe(false);
  platform.currentBlock = 101;
  expect(sharesObserver.hasnew("index")).toBe(true);

  const other = { [alice.address]: { sub: { first: 3, last: 1, block: 101 } }, [boris.address]: { index: {} } };
  const key = sharesObserver.key();
  host.stored.set(key, JSON.stringify({ ...JSON.parse(host.stored.get(key)!), ...other })); // changed by another tab
  sharesObserver.view("index", 12, 9);
  sharesObserver.forget();
  callbackResult(sharesObserver.init);
  expect(Object.keys(sharesObserver.storage.viewed)).toEqual([alice.address, boris.address]);
  expect(sharesObserver.storage.viewed[alice.address]).toMatchObject({ sub: { first: 3 } });
  expect(["index", "sub"].map(sharesObserver.hasnew)).toEqual([false, false]);
  platform.currentBlock = 131;
  expect(sharesObserver.hasnewkeys(["index", "sub"])).toBe(true);
});

test.each(["__proto__", "constructor"])("a feed called %s doesn't change other objects", (feed) => {
  const { sharesObserver, syncStorage } = sdk();
  host.app.platform.currentBlock = 100;
  sharesObserver.view(feed, 10, 5);
  syncStorage.on("change", feed, () => {});
  for (const object of [{}, Object]) for (const name of ["first", "change"]) expect(object).not.toHaveProperty(name);
  sharesObserver.newmaterials({ [feed]: 1 });
  sharesObserver.forget();
  callbackResult(sharesObserver.init);
  expect(sharesObserver.hasnew(feed)).toBe(feed === "__proto__"); // can't be stored as a name
});

test("a guest's change of one setting keeps the others, even if nothing can be stored", async () => {
  const { usersettings } = sdk();
  await callbackResult(usersettings.init);
  usersettings.compose().o.upvotes.set("0");
  host.signIn(null);
  usersettings.forget();
  host.app.canuseip = true;
  const page = usersettings.compose();
  expect(page.c.system.options).toContain(page.o.canuseip);
  page.o.sound.set(false);
  await callbackResult(usersettings.init);
  const { upvotes, sound, comments, commentsOrder } = usersettings.meta;
  expect([upvotes, sound, comments].map(({ value }) => value)).toEqual([false, false, true]);
  expect(commentsOrder.possibleValues).toEqual(["interesting", "timeup", "time"]);
  usersettings.forget();
  usersettings.meta.answers.value = false;
  usersettings.save();
  expect(["upvotes", "sound", "answers"].map((key) => usersettings.load()[key].value)).toEqual([false, false, false]);

  vi.spyOn(localStorage, "setItem").mockImplementation(() => {
    throw new Error("full");
  });
  page.o.comments.set(0);
  page.o.preview.set(1);
  expect([usersettings.meta.comments.value, usersettings.meta.preview.value]).toEqual([false, true]);
});

test("a wrong solution is rejected, and a solved captcha is kept until the proxy sends another one", async () => {
  const { captcha } = sdk();
  const { controls, stored } = host;
  controls.fixCaptcha("BIRD");
  await host.app.api.wait.ready(); // waits until the proxy has sent a session
  await callbackResult(captcha.get);
  const answer = (text: string) =>
    new Promise<unknown>((done) => captcha.make(text, null, (error, solved) => done(error ?? solved!.done)));
  expect(await answer("FISH")).toBe("captcha");
  expect([captcha.done, stored.has("capcha")]).toEqual([null, false]);
  const { id } = await callbackResult<{ id: string }>((done) => captcha.get(done, true));
  expect(await answer("bird")).toBe(true);
  captcha.done = null;
  await callbackResult((done) => captcha.load(() => done()));
  expect(captcha.done).toBe(id);
  expect(await callbackResult((done) => captcha.get(done, true))).toMatchObject({ id, done: true });

  controls.answer("captchaHex", { id: "hex", result: "1", angles: [5] });
  controls.answer("makecaptcha", { id: "hex" });
  expect(await callbackResult(captcha.getHex)).toMatchObject({ id: "hex", done: true });
  expect(controls.calls.at(-1)!.body).toMatchObject({ captcha: "hex", text: "1", angles: [5] });
});

test("unknown users are found by words in any script, and answers are cached", async () => {
  const { controls } = host;
  const { search } = sdk();
  controls.createAccount({ secret: boris.privateKey, name: "鳥Ёж" });
  const find = (text: string, type: string, isCacheWanted = false) =>
    new Promise<any>((done) => search.get(text, type, 0, 10, 5, done, undefined, isCacheWanted));
  const { data } = await find("鳥ё!", "users");
  expect(data).toMatchObject([{ name: "鳥Ёж", address: boris.address }]);
  const asked = controls.calls.length;
  expect(await find("鳥ё", "users", true)).toEqual({ data });
  expect(await find("?!", "users")).toEqual({});
  expect(controls.calls).toHaveLength(asked);

  controls.answer("search", ["any form"]);
  expect(await find("fish", "fs")).toEqual(["any form"]);
  controls.answer("search", { posts: { data: ["post"] } });
  expect(await find("__proto__", "videos")).toEqual({ data: ["post"] });
  expect(await find("__proto__", "videos", true)).toEqual({ data: ["post"] });
  expect({}).not.toHaveProperty("halvora");
  vi.spyOn(console, "error").mockImplementation(() => {});
  controls.fail("search", { error: -1 });
  expect(await find("fish", "posts")).toEqual({});
});
