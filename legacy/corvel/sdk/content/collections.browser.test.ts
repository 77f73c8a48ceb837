import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { Collection } from "#entities/platform/records/index";
import type { Platform } from "../../platform";
import { Collections } from "./collections";

const load = vi.fn();
let collections: Collections;
const marked = () => [...document.getElementsByClassName("incollection")].map(({ id }) => id);
const collectionOf = (...ids: string[]) => {
  const collection = new Collection("en");
  collection.contentIds.set(ids);
  return collection;
};

beforeEach(() => {
  document.body.innerHTML = ["a", "b", "c"].map((id) => `<div class="share_common" id="${id}"></div>`).join("");
  load.mockReset().mockImplementation(({ clbk }) => clbk({}, { el: document.createElement("div") }));
  collections = new Collections({ app: { nav: { api: { load } } } } as unknown as Platform);
});
afterEach(() => collections.forget());

test("posts of the edited collection are marked until editing ends or the user signs out", () => {
  const change = vi.fn();
  const collection = collectionOf("a", "b");
  expect(collections.enableEditMode(collection)).toBe(true);
  expect([marked(), document.documentElement.className]).toEqual([["a", "b"], "editcollection"]);
  expect(collections.enableEditMode(collection, { change })).toBeUndefined();
  collections.addItem("c");
  collections.removeItem("a");
  expect([marked(), collection.contentIds.v, change.mock.calls]).toEqual([
    ["b", "c"],
    ["b", "c"],
    [[collection], [collection]],
  ]);
  expect(collections.enableEditMode(collectionOf("a"))).toBe(true);
  expect(marked()).toEqual(["a"]);
  collections.forget();
  expect([marked(), document.documentElement.className]).toEqual([[], ""]);
  collections.addItem("b");
  expect([marked(), collections.checkItemId("b")]).toEqual([[], false]);
});

test("a window for a new collection is reused, but not one for editing", () => {
  collections.opennewcollectionwindow();
  const window = collections.wnd!.element as HTMLElement;
  window.style.display = "none";
  collections.opennewcollectionwindow();
  expect([load.mock.calls.length, window.style.display]).toEqual([1, ""]);
  collections.opennewcollectionwindow(collectionOf("a"));
  expect([load.mock.calls.length, collections.wnd!.type]).toEqual([2, "edit"]);
});
