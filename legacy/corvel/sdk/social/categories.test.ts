import { createHash } from "node:crypto";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { Share } from "#entities/platform/records/index";
import { openHost } from "../../testHost";
import { Categories } from "./categories";
import { catalogue } from "./categories/catalogue";

let host: Awaited<ReturnType<typeof openHost>>;
beforeEach(async () => void (host = await openHost()));
afterEach(() => host.end());

const categories = () => host.app.platform.sdk.categories;
/** Simulates a reload or a second tab. */
const reopened = () => new Categories(host.app.platform);
const idsOf = (list: { id: string }[]) => list.map(({ id }) => id);

test("the catalogue matches that of other clients exactly", () => {
  const digest = createHash("sha256").update(JSON.stringify(catalogue)).digest("hex");
  expect(digest).toBe("adcbe2bddf234b57477a8a0eef3edfd4041f7d841732bb8a92ffaa95331a0e4f");
  expect(categories().getalltagsmap()).toMatchObject({ Криптовалюта: true, "zeit der geschichten ": true });
});

test.each([
  [["funny", "memes", "cats"], ["c2"], ["cats"]],
  [["covid"], [], ["covid"]],
  [["Funny", "Memes"], ["c2"], ["Funny", "Memes"]],
  [["constructor", "__proto__"], [], ["constructor", "__proto__"]],
])("tags %j belong to the categories %j, and the tags %j remain", (tags, ids, others) => {
  const found = categories().fromTags(tags, "ru");
  expect([idsOf(found.categories), found.tags]).toEqual([ids, others]);
});

test("the selection is stored by language, and changes of two tabs are merged", () => {
  const other = reopened();
  other.load();
  expect(categories().add({ id: "my", name: "Pets", tags: ["#Cats", "##a"] })).toBe(false);
  expect(categories().add({ id: "my2", name: "Pets", tags: ["x"] })).toBe("doublename");
  for (const id of ["c3", "my"]) expect(categories().select(id)).toBe(false);
  expect(other.select("c8")).toBe(false);
  expect(other.tag("birds")).toBe(false);
  expect(other.select("c999")).toBe("cantonfound");
  expect(other.tag("__proto__")).toBe("emptyid");

  const after = reopened();
  expect(after.gettags()).toEqual(["politics", "sports", "cats", "#a", "birds"]);
  expect(after.gettagsmap()).toMatchObject({ cats: { fixed: true }, birds: { fixed: false } });
  expect(after.gettags("ru")).toEqual([]);
  expect(after.gettags("pt", "onlytags")).toEqual(["birds"]); // a language without a catalogue falls back to English
  after.remove("my");
  after.clear(null, true);
  expect(reopened().gettags()).toEqual(["politics", "sports"]);
});

test("excluding a selected category first reports that it is no longer selected", () => {
  const events: unknown[][] = [];
  categories().select("c3");
  categories().clbks.selected.test = (...values) => events.push(["selected", ...values]);
  categories().clbks.excluded.test = (...values) => events.push(["excluded", ...values]);
  categories().exclude("c3");
  expect(events).toEqual([
    ["selected", "c3", false, "en"],
    ["excluded", "c3", true, "en"],
  ]);
  expect([categories().gettags(), categories().gettagsexcluded()]).toEqual([[], ["politics"]]);
});

test("a site's preferred categories are selected until the user changes them", () => {
  vi.stubGlobal("project_config", { preferredtags: ["c3", "c8"] });
  categories().load();
  expect(idsOf(categories().geteslected("de"))).toEqual(["c3", "c8"]);
  const tags = ["politics", "crypto", "sports", "gaming", "history"];
  expect(new Share("en").tags.set(tags)).toBe(false);
  expect(new Share("en").tags.set(tags.slice(1))).toBe(true);
  categories().select("c3");
  expect(idsOf(reopened().geteslected())).toEqual(["c8"]);
});
