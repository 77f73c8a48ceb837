import { beforeEach, expect, test, vi } from "vitest";
import { readStored, writeStored } from "./localStorage";

let stored: Map<string, string>;
beforeEach(() => {
  stored = new Map();
  const setItem = (key: string, value: string) => void stored.set(key, value);
  vi.stubGlobal("localStorage", { getItem: (key: string) => stored.get(key) ?? null, setItem });
});
const list = () => readStored<{ id: string; text?: string }[]>("drafts", []);

test("entries that two tabs add to one list are merged, and deleted ones stay deleted", () => {
  const first = list();
  first.push({ id: "a" }, { id: "b" });
  writeStored("drafts", first);
  const second = list();
  second.push({ id: "c" });
  writeStored("drafts", second);
  first.splice(0, 1); // "a"
  first[0].text = "edited";
  writeStored("drafts", first);
  expect(first).toEqual([{ id: "b", text: "edited" }, { id: "c" }]); // in place, since an editor may use the list
  writeStored("drafts", second);
  expect(list()).toEqual([{ id: "b", text: "edited" }, { id: "c" }]);
});

test("objects are merged by key, damaged ones are replaced, and prototypes can't be changed", () => {
  const [a, b] = [1, 2].map(() => readStored<Record<string, any>>("table", {}));
  Object.assign(a, { own: { x: 1 } });
  writeStored("table", a);
  Object.assign(b, { other: 2 });
  writeStored("table", b);
  expect(readStored("table", {})).toEqual({ own: { x: 1 }, other: 2 });
  for (const damaged of ["{", "[]", "null", "3"]) {
    stored.set("table", damaged);
    expect(readStored("table", { kept: true })).toEqual({ kept: true });
  }
  stored.set("table", '{"__proto__":{"bad":1},"good":1}');
  const table = readStored<Record<string, unknown>>("table", {});
  expect([table.good, table.bad, ({} as Record<string, unknown>).bad]).toEqual([1, undefined, undefined]);
});

test("writeStored throws if the storage is full", () => {
  vi.stubGlobal("localStorage", {
    getItem: () => {
      throw new Error("forbidden");
    },
    setItem: () => {
      throw new Error("full");
    },
  });
  const value = list();
  value.push({ id: "a" });
  expect(() => writeStored("drafts", value)).toThrow("full");
  expect(value).toEqual([{ id: "a" }]);
});
