/*
 * Checks the display classes that pages use for posts, comments, collections and profiles. Most
 * tests build an object with `filled`, which looks up the class in `kits.alias` and passes a form
 * to `_import`, and then look at its fields, its rendered texts or the records it creates. The
 * classes have to be registered before the first `test.each` reads the keys of `kits.alias`, so
 * `addDisplays` runs while the file loads.
 */
import { expect, test, vi } from "vitest";
import { kits, Share } from "#entities/platform/records/index";
import { sampleOf } from "#entities/platform/records/testRecords";
import { addDisplays, hComment, hShare, hUserInfo } from "./index";

Object.assign(globalThis, { location: new URL("https://kavro.example/") });
addDisplays();

/** A display object whose class is known. */
const filled = (type: string, form: object): any => {
  const shown = new kits.alias[type]();
  shown._import(form);
  return shown;
};

test.each(Object.keys(kits.alias))("%s stays the same after an export and import", (type) => {
  // The kit's name "settings" differs from the type "accSet" under which the sample record is
  // found.
  const shown: any = sampleOf(type === "settings" ? "accSet" : type).alias!("txid");
  expect(shown).toBeInstanceOf(kits.alias[type]);
  // Both sides go through JSON, so dates are compared as strings and undefined fields don't count
  // as differences.
  const form = JSON.parse(JSON.stringify(shown.export()));
  expect(JSON.parse(JSON.stringify(filled(type, form).export()))).toEqual(form);
});

test("texts of other users can't run scripts or load anything", () => {
  const text = `\n<b>Hi</b> <img src="x" onerror="alert(1)"> & <script>alert(2)</script><a href="javascript:alert(3)">you</a>`;
  // The first address has an image host's name merely in its path, and the second has no scheme
  // but still names another host. Just the relative "a.png" stays in the post.
  const pictures = ["https://evil.example/images.merelin.example/a.png", "//evil.example/a.png", "a.png"];
  const content = { message: text, images: pictures, image: pictures[0] };
  const app = { platform: { api: { name: () => "Boris" } } };
  const post = filled("share", content);
  const others = [filled("comment", { msgparsed: content }), filled("collection", content)];
  for (const shown of [post, ...others, filled("userInfo", { about: text })]) {
    const { html } = shown.social(app);
    expect(html.body).toContain("you");
    expect(html.body + html.preview).not.toContain("<");
  }
  expect(post.images).toEqual(["a.png"]);
  expect(others[1].image).toBe("");
});

test("a post can be rated only once, and can be edited", () => {
  const post = new hShare();
  post._import({ txid: "T", address: "P1", m: "Hello", c: "Birds", t: "x", settings: { image: "a" }, scoreSum: "7" });
  expect(post).toMatchObject({ tags: ["x"], score: 7, language: "en" });
  expect(post.upvote(5)!.opreturn()).toBe("P1 5");
  const edit = post.alias();
  expect(edit).toBeInstanceOf(Share);
  expect(edit.export()).toMatchObject({ txidEdit: "T", m: "Hello", t: ["x"] });
  expect(post.settings.image).toBe("a");
  // An export leaves out `myVal`, so it is added here. `upvote` on a post doesn't set it either,
  // which is why the first call above doesn't block a second one by itself.
  post._import({ ...post.export(), myVal: "3" });
  expect(post.upvote(5)).toBeNull();
});

// The number minus one is the index in the list of groups: 3 gives index 2, "paid". "5" gives
// index 4, which is past the end, so it becomes "any".
test.each([
  ["0", null],
  [3, "paid"],
  ["5", "any"],
])("the visibility %s of a post means %s", (f, expected) => {
  expect(filled("share", { s: { f } }).visibility()).toBe(expected);
});

test.each([
  [99, "caption"],
  [100, "message"],
] as const)("a text of %i characters without a title is shown as the %s", (length, place) => {
  const { renders } = filled("share", { m: "x".repeat(length) });
  expect(renders[place]()).toHaveLength(length);
  // The lengths add up to the whole text, so it appears in one place and not in both.
  expect(renders.caption() + renders.message()).toHaveLength(length);
});

// Candidates are tried in order, and A's own address is passed over. In the second row the
// answered author is A, so `commentTo` wins over the parent's author D. In the last one A is the
// sole candidate, which leaves null.
test.each([
  ["B", { addressCommentAnswer: "B", commentTo: "C", addressContent: "E" }],
  ["C", { addressCommentAnswer: "A", commentTo: "C", addressCommentParent: "D" }],
  ["D", { addressCommentAnswer: "A", addressCommentParent: "D", addressContent: "E" }],
  [null, { addressContent: "A" }],
])("the addressee of A's comment is %s: %o", (expected, form) => {
  expect(filled("comment", { ...form, address: "A" }).commentTo).toBe(expected);
});

test("a comment has a short preview with pictures of emoji, and can be deleted by its id", () => {
  const comment = new hComment();
  comment._import({ id: "C", postid: "T", msgparsed: { message: `👋🏽 ${"x".repeat(100)}` }, donate: [{ amount: 0.5 }] });
  // The limit is 90 UTF-16 units before the dots: the emoji with its skin tone takes 4, the space
  // 1 and the letters 85. The emoji must become one picture, not two.
  expect(comment.renders.preview()).toMatch(/^<img class="emoji" alt="👋🏽" src="data:image[^"<>]*"> x{85}\.\.\.$/);
  expect(comment.amount).toBe(50_000_000);
  expect(comment.delete().export()).toEqual({ postid: "T", answerid: "", parentid: "", delete: true, id: "C" });
  comment._import({ msgparsed: { message: "x", images: "https://a.example/1.png" } });
  expect(comment.images).toEqual(["https://a.example/1.png"]);
});

test("a relation is loaded once, shared with clones, and loaded again after an error", async () => {
  const profile = new hUserInfo();
  profile.address = "P1";
  vi.spyOn(console, "error").mockImplementation(() => {});
  expect(await profile.loadRelation("blocking", () => Promise.reject(new Error("offline")))).toBeNull();

  const load = vi.fn(async () => ["P2", { adddress: "P3" }]);
  const clone = profile.clone();
  const listener = vi.fn();
  profile.relclbks.view = listener;
  // Both calls start before the loader has answered, and must share one request. They run on the
  // clone, while the listener and the later lookup belong to the original.
  await Promise.all([clone.loadRelation("blocking", load), clone.loadRelations(["blocking"], load)]);
  await profile.loadRelation("blocking", load);
  expect(load).toHaveBeenCalledExactlyOnceWith("P1", "blocking");
  expect(listener).toHaveBeenCalledOnce();
  expect(profile.relation("P3", "blocking")).toEqual({ adddress: "P3" });
});
