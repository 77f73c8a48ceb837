import { beforeEach, expect, test, vi } from "vitest";
import { computed } from "vue";
import { adoptOldDrafts, currentDrafts, drafts, keepOnlyDraftsOf, removeDraft, useDraftsOf } from "./index";

beforeEach(() => {
  localStorage.clear();
  reload("PAnna");
});

const reload = (address: string) => {
  keepOnlyDraftsOf([]);
  useDraftsOf(address);
};

test("each account has its own drafts, which survive a reload until they are removed", () => {
  const shown = computed(() => drafts.get("!a"));
  expect(shown.value).toBe("");
  drafts.set("!a", "Anna's");
  const annas = currentDrafts()!;
  expect(shown.value).toBe("Anna's");
  useDraftsOf("PBoris");
  expect(shown.value).toBe("");
  annas.set("!a", "Anna's, typed last"); // her composer closes a moment later
  drafts.set("!a", "Boris's");
  drafts.set("!b", " \n");
  expect(localStorage).toHaveLength(2);
  reload("PAnna");
  expect(shown.value).toBe("Anna's, typed last");
  removeDraft("PAnna", "!a");
  reload("PAnna");
  expect(shown.value).toBe("");
  reload("PBoris");
  expect(shown.value).toBe("Boris's");
});

test("keeps a draft in memory when the storage is full", () => {
  const setItem = vi.spyOn(Storage.prototype, "setItem").mockImplementation(() => {
    throw new DOMException("full", "QuotaExceededError");
  });
  drafts.set("!a", "one");
  expect(drafts.get("!a")).toBe("one");
  setItem.mockRestore();
});

test("moves drafts of earlier versions to the active account", () => {
  localStorage.setItem("merelin-chat:drafts", JSON.stringify({ "!old:x": "oldest", "!both:x": "older" }));
  localStorage.setItem("merelin-chat:draft:!both:x", "newer");
  drafts.set("!own:x", "own");
  adoptOldDrafts("PAnna");
  reload("PAnna");
  expect(["!old:x", "!both:x", "!own:x"].map(drafts.get)).toEqual(["oldest", "newer", "own"]);
  expect(localStorage).toHaveLength(3);
});
