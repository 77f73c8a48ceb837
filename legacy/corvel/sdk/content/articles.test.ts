import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { drawPicture } from "../../../../devnet/platform/picture";
import { sitemessage } from "../../../toolkit/index";
import { alice, boris, openHost } from "../../testHost";
import { Articles } from "./articles";

vi.mock("../../../toolkit/index", async (original) => ({ ...(await original<object>()), sitemessage: vi.fn() }));

let host: Awaited<ReturnType<typeof openHost>>;
const articles = () => host.app.platform.sdk.articles;
beforeEach(async () => {
  host = await openHost();
  host.controls.autoMine(false);
  host.signIn(alice);
  vi.spyOn(console, "error").mockImplementation(() => {});
});
afterEach(() => host.end());

const picture = `data:image/png;base64,${drawPicture(2, 2, [0, 0, 0], [9, 9, 9])}`;
const paragraph = (text: string) => ({ type: "paragraph", id: text, data: { text } });
function draft(id: string, blocks: object[] = [paragraph(id)]) {
  const made = { ...articles().empty(id, 2), content: { version: "2", blocks } as any };
  made.caption.value = `About ${id}`;
  return made;
}

test("drafts are kept after a reload, in a second tab and for another account", () => {
  articles().init();
  articles().storage.push(draft("a"), articles().empty("old"));
  articles().save();
  const tab = new Articles(host.app.platform);
  tab.init();
  tab.storage.push(draft("b"));
  tab.save();
  articles().storage[0].caption.value = "Changed";
  articles().save();

  articles().forget();
  host.signIn(boris);
  articles().storage.push(draft("c")); // before the stored drafts are loaded
  articles().save();
  articles().forget();
  articles().init();
  expect(articles().storage.map(({ id }) => id)).toEqual(["c"]);

  host.signIn(alice);
  articles().init();
  expect(articles().storage.map(({ caption }) => caption.value)).toEqual(["Changed", "", "About b"]);
  articles().getbyid("a")!.txid = "published";
  expect([articles().getlist().length, articles().findlastdraft()?.id]).toEqual([2, "b"]);
  articles().deletebyid("a");
  tab.save();
  articles().init();
  expect(articles().storage.map(({ id }) => id)).toEqual(["old", "b"]);
});

test("a copy doesn't change its draft, and an open form keeps its lists", () => {
  articles().storage.push(articles().empty("a"), draft("b"));
  articles().storage.unshift(articles().copy(articles().storage[0]));
  const { tags } = articles().getbyid("b")!;
  for (const tag of ["birds", "cats"]) {
    articles().save();
    tags.push(tag);
  }
  articles().save();
  articles().init();
  expect(articles().storage.map(({ id }) => id)).toEqual(["a", "a", "b"]);
  expect(articles().getbyid("b")!.tags).toEqual(["birds", "cats"]);
});

test("texts that two tabs write into one draft are both kept, even if an editor shows an old version", () => {
  articles().storage.push(draft("a"));
  articles().save();
  const tab = new Articles(host.app.platform);
  tab.init();
  const texts = (list = articles().storage) =>
    list.map(({ content }: any) => content.blocks.map((block: any) => block.id));
  const write = (of: Articles, ...blocks: string[]) => {
    of.getbyid("a")!.content = { blocks: blocks.map(paragraph) };
    of.save();
  };
  write(articles(), "a", "new");
  tab.storage.push(draft("b"));
  tab.save();
  write(tab, "a", "old");
  write(tab, "a", "older");
  expect(texts(tab.storage)).toEqual([["a", "older"], ["b"], ["a", "new"]]); // the last is a copy of the other tab's text
  write(articles(), "a", "new", "newer"); // adds a copy of "older"
  articles().init();
  expect(texts()).toEqual([["a", "new", "newer"], ["b"], ["a", "new"], ["a", "older"]]);
  write(articles(), "a", "changed");
  tab.deletebyid("a"); // has not loaded the latest version
  expect(texts(articles().load())).toContainEqual(["a", "changed"]);
});

test("editing a draft in two tabs by turns gives one copy, not one for each turn", () => {
  articles().storage.push(draft("a"));
  articles().save();
  const tabs = [articles(), new Articles(host.app.platform)];
  tabs[1].init();
  const written = [["a"], ["a"]];
  for (let turn = 0; turn < 20; turn++) {
    written[turn % 2].push(`turn ${turn}`);
    tabs[turn % 2].getbyid("a")!.content = { blocks: written[turn % 2].map(paragraph) };
    tabs[turn % 2].save();
  }
  articles().init();
  const longest = articles().storage.filter(({ content }: any) => content.blocks.length === 11); // "a" and the ten turns of a tab
  expect(longest).toHaveLength(2);
  expect(articles().storage.length).toBeLessThan(4);
});

test("the user is told once if a draft can't be stored", () => {
  articles().storage.push(draft("a"));
  vi.spyOn(localStorage, "setItem").mockImplementation(() => {
    throw new Error("full");
  });
  for (let n = 0; n < 3; n++) articles().save();
  expect(sitemessage).toHaveBeenCalledOnce();
});

test("an article is published with its pictures, and a failed upload can be repeated", async () => {
  host.controls.createAccount({ secret: alice.privateKey, name: "alice" });
  await host.app.Actions.prepare();
  host.app.Actions.addAccount(alice.address);
  const image = { type: "image", id: "1", data: { file: { url: picture } } };
  const carousel = { type: "carousel", id: "2", data: [{ url: picture, caption: "x" }, { url: picture }] };
  const made = Object.assign(draft("a", [paragraph("50 % <b>off</b>"), image, carousel]), {
    tags: ["birds"],
    visibility: "2",
  });
  host.controls.fail("up", { status: 400 });
  await expect(articles().uploadresources(made)).rejects.toThrow();
  articles().storage.push(made);
  articles().save();
  const { upload } = host.app.imageUploader!;
  host.app.imageUploader!.upload = (uploaded) => {
    articles().save(); // like the editor's autosave
    return upload(uploaded);
  };
  await articles().uploadresources(made);
  const addresses = [image.data.file, ...carousel.data].map(({ url }) => url);
  expect(addresses.filter((url) => !url.startsWith("http"))).toEqual([]);

  const publish = async (what: typeof made) => {
    const action = await host.app.Actions.addActionAndSendIfCan(articles().share(what));
    host.controls.mine();
    await action.account.loadUnspents();
    await host.app.hsdk.share.load(action.transaction!, true);
    return action.transaction!;
  };
  const txid = await publish(made);
  const post = host.app.hsdk.share.get(txid)!;
  expect(post).toMatchObject({ caption: "About a", images: [], settings: { v: "a", version: 2, f: "2" } });
  expect(post.message).toEqual(made.content);

  const edited = articles().fromshare(post.alias());
  expect(edited).toMatchObject({ editing: txid, visibility: "2", tags: ["birds"], content: made.content });
  expect([articles().itisdraft(made), articles().itisdraft(edited)]).toEqual([true, false]);
  edited.caption.value = "Better";
  const uploads = host.controls.calls.filter(({ call }) => call === "up").length;
  await articles().uploadresources(edited);
  expect(host.controls.calls.filter(({ call }) => call === "up")).toHaveLength(uploads);
  expect(articles().share(edited).export()).toMatchObject({ c: "Better", txidEdit: txid });
});
