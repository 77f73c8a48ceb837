import { beforeEach, expect, test, vi } from "vitest";
import { computed } from "vue";
import {
  adoptOldDrafts,
  currentDrafts,
  drafts,
  keepUntilStored,
  removeDraft,
  restoreUnstored,
  useDraftsOf,
} from "./index";

beforeEach(() => {
  localStorage.clear();
  useDraftsOf("PAnna");
});

const reload = (address: string) => {
  useDraftsOf(null);
  useDraftsOf(address);
};

test("each account has drafts of its own, which outlast the page and not the account", () => {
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

const send = vi.fn(async (_text: { id: string }) => true);

test("a text with which nothing else goes is sent by the next page, once and in order", async () => {
  for (const [time, id] of ["one", "stored", "two", "unsendable"].entries()) {
    vi.spyOn(Date, "now").mockReturnValueOnce(time);
    keepUntilStored(currentDrafts()!, { id, roomId: "!a", typed: id, content: id, isAll: true });
  }
  send.mockImplementation(async ({ id }) => id !== "unsendable" || Promise.reject(new Error("storage full")));
  const isStored = async ({ id }: { id: string }) => id === "stored";
  await Promise.all([1, 2].map(() => restoreUnstored(currentDrafts()!, isStored, send))); // two tabs
  expect(send.mock.calls.map(([{ id }]) => id)).toEqual(["one", "two", "unsendable"]);
  expect(drafts.get("!a")).toBe("unsendable");
  expect(localStorage).toHaveLength(1);
});

test("a text that is being sent is no draft, until a page starts that does not find it stored", async () => {
  const sent = (typed: string) => ({ id: typed, roomId: "!a", typed, content: typed });
  const annas = currentDrafts()!;
  keepUntilStored(annas, sent("lost"));
  keepUntilStored(annas, sent("stored"));
  const release = keepUntilStored(annas, sent("stored here"));
  drafts.set("!a", "typed since");
  reload("PAnna");
  expect(drafts.get("!a")).toBe("typed since");

  const isStored = async ({ id }: { id: string }) => {
    release();
    return id === "stored";
  };
  await Promise.all([1, 2].map(() => restoreUnstored(currentDrafts()!, isStored, send))); // two tabs
  reload("PAnna");
  expect(drafts.get("!a")).toBe("lost\ntyped since");
  expect(localStorage).toHaveLength(1);
});

test("several texts that a page took with it come back in the order in which they were sent", async () => {
  const texts = ["one", "two", "three", "four", "five"];
  for (const [time, typed] of texts.entries()) {
    vi.spyOn(Date, "now").mockReturnValueOnce(time);
    keepUntilStored(currentDrafts()!, { id: typed, roomId: "!a", typed, content: typed });
  }
  await restoreUnstored(currentDrafts()!, async () => false, send);
  expect(drafts.get("!a")).toBe(texts.join("\n"));
});

test("a full storage takes no words away", () => {
  const setItem = vi.spyOn(Storage.prototype, "setItem").mockImplementation(() => {
    throw new DOMException("full", "QuotaExceededError");
  });
  drafts.set("!a", "one");
  expect(drafts.get("!a")).toBe("one");
  setItem.mockRestore();
});

test("drafts of earlier versions go to the account in use", () => {
  localStorage.setItem("merelin-chat:drafts", JSON.stringify({ "!old:x": "oldest", "!both:x": "older" }));
  localStorage.setItem("merelin-chat:draft:!both:x", "newer");
  drafts.set("!own:x", "own");
  adoptOldDrafts("PAnna");
  reload("PAnna");
  expect(["!old:x", "!both:x", "!own:x"].map(drafts.get)).toEqual(["oldest", "newer", "own"]);
  expect(localStorage).toHaveLength(3);
});
