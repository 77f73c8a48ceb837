import { afterAll, beforeEach, expect, test, vi } from "vitest";
import { settingsLocalstorage } from "./storedSettings";

const stored = new Map<string, string>();
vi.stubGlobal("localStorage", {
  getItem: (key: string) => stored.get(key) ?? null,
  setItem: (key: string, value: string) => {
    if (value.length > 1000) throw new Error("full");
    stored.set(key, value);
  },
  removeItem: (key: string) => stored.delete(key),
});
afterAll(() => void vi.unstubAllGlobals());
const open = () =>
  settingsLocalstorage({ options: { localStoragePrefix: "merelin" }, map: { index: { uri: "index" } } });
beforeEach(() => stored.clear());

test("changes of two tabs to the same section are both kept", () => {
  const [mine, theirs] = [open(), open()];
  expect(mine.get("general")).toEqual({});
  expect(mine.set("general", "lang", "en")).toBe(true);
  theirs.set(false, "size", 2);
  mine.set("general", "lang", "ru");
  expect(stored.get("merelingeneral")).toBe('{"lang":"ru","size":2}');
  expect(theirs.get(0, "lang")).toBe("ru");
  expect(theirs.get("general", "constructor")).toBeUndefined();
  mine.setAll("general", 1);
  expect(theirs.delete("general", "size").get("general")).toEqual({ lang: 1 });
  mine.setAll("index", 1);
  expect(stored.has("merelinindex")).toBe(false);
});

test("clearing the settings doesn't remove the messenger's drafts", () => {
  stored.set("merelin-chat:draft:!room", "Dear");
  const settings = open();
  settings.set("general", "a", 1);
  settings.set("index", "a", 1);
  settings.clear();
  expect([...stored.keys()]).toEqual(["merelin-chat:draft:!room"]);
});

test("damaged settings count as empty, and a full storage returns null", () => {
  vi.spyOn(console, "warn").mockImplementation(() => {});
  stored.set("merelingeneral", "{damaged");
  const settings = open();
  expect(settings.get()).toEqual({});
  expect(settings.set("general", "text", "a".repeat(1000))).toBeNull();
  expect(settings.set("general", "text", "a")).toBe(true);
});
