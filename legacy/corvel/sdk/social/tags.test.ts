import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { alice, boris, openHost } from "../../testHost";
import type { CloudTag } from "./tags";

let host: Awaited<ReturnType<typeof openHost>>;
beforeEach(async () => {
  host = await openHost();
  host.signIn(alice);
  host.app.platform.currentBlock = 2_000_999;
});
afterEach(() => host.end());

const sdk = () => host.app.platform.sdk;
const asked = () => host.controls.calls.filter(({ call }) => call === "gettags").map(({ body }) => body.parameters);
const answer = (counts: Record<string, number>) =>
  host.controls.answer(
    "gettags",
    Object.entries(counts).map(([tag, count]) => ({ tag, count })),
    Infinity,
  );
const cloud = (update?: boolean) =>
  new Promise<[CloudTag[] | undefined, unknown?]>((done) => sdk().tags.cloud((...result) => done(result), update));

test("the tag cloud is loaded once, and an error is reported and keeps the old one", async () => {
  answer({ birds: 8, cats: 2 });
  const [tags] = await cloud();
  expect(tags).toMatchObject([{ tag: "birds" }, { tag: "cats" }]);
  await cloud();
  expect(asked()).toEqual([["", "100", "1976300", "en"]]);
  await cloud(true);
  expect(asked()).toHaveLength(2);
  vi.spyOn(console, "warn").mockImplementation(() => {});
  host.controls.clearFaults();
  host.controls.fail("gettags", { error: -32000 }, Infinity);
  expect(await cloud(true)).toMatchObject([tags, { code: -32000 }]);
  expect([sdk().tags.totals(), sdk().tags.maxs()]).toEqual([
    { en: 10, max: 10 },
    { en: 8, max: 8 },
  ]);
  expect([sdk().tags.gettag("cats").count, sdk().tags.gettag("rare").count]).toEqual([2, 1]);
});

test("tag suggestions match the typed text, with those in the user's language last", async () => {
  answer({ funfair: 3, birds: 1, 鳥: 1 });
  await new Promise<void>((done) => sdk().tags.getfastsearch(done));
  const found = (text: string) => {
    const done = vi.fn<(tags: string[]) => void>();
    sdk().tags.search(text, done);
    return done.mock.calls[0][0];
  };
  expect(found("#Fun")).toEqual(["fun", "funny", "funfair"]);
  expect(found("鳥")).toEqual(["鳥"]);
  expect(found("")).toHaveLength(7);
});

test("liked tags are stored for each account, and too general ones are not chosen", async () => {
  const { memtags } = sdk();
  memtags.add(["birds", "politics", "art", "__proto__", "constructor"], "l_1", 1);
  memtags.add(["birds"], "l_1", 1);
  memtags.add(["cats"], "l_2", -1);
  memtags.add(["dogs"]);
  expect(memtags.getprobtags()).toEqual([]); // without a tag cloud, rarity is unknown
  answer({ birds: 8 });
  await cloud();
  expect(memtags.getprobtags().toSorted()).toEqual(["birds", "dogs"]);

  host.app.platform.clear(); // before the debounced save
  expect(Object.keys(memtags.storage.tags)).toEqual(["birds", "politics", "art", "cats", "dogs"]);
  expect(memtags.storage.tags.birds.c).toBe(1);
  host.signIn(boris);
  expect(memtags.storage.tags).toEqual({});
});
