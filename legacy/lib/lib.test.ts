import { expect, test, vi } from "vitest";
import * as lib from "./index";

test("paths lead to nested values, but not to inherited properties", () => {
  const tree = { vin: [{ coinbase: 0 }], empty: null, "a.b": { c: 1 } };
  expect(lib.deep(tree, "vin.0.coinbase")).toBe(0);
  expect(lib.deep(tree, "empty")).toBeNull();
  expect(lib.deep(tree, "empty.more")).toBeUndefined();
  expect(lib.deep(tree, "'a.b'.c")).toBe(1);

  const map: Record<string, any> = { a: { c: 2 } };
  lib.deepInsert(map, "a.b", 1);
  expect(map).toEqual({ a: { b: 1, c: 2 } });
  lib.deepInsert(map, "__proto__.polluted", 1);
  expect(({} as { polluted?: unknown }).polluted).toBeUndefined();
});

test("an element is found by some of its properties", () => {
  const list = [
    { a: 1, b: 2 },
    { a: 1, b: 3 },
  ];
  expect(lib.removeEqual(list, { b: 3 })).toEqual({ a: 1, b: 3 });
  expect(list).toEqual([{ a: 1, b: 2 }]);
  expect(lib.removeEqual(list, { b: 3 })).toBe(false);
  expect(lib.removeEqual([0, 5], 0)).toBe(0);
  expect(lib.isEqual({ a: 1, b: 2 }, { a: 1, b: 5 })).toBe(true);
  expect(lib.isEqual({ a: 1, b: 2 }, { a: 1, b: 5 }, false)).toBe(false);
  expect(lib.isEqual(null, { a: 1 }, false)).toBe(false);
  expect(lib.isEqual(1, "1")).toBe(false);
});

test("retry checks a condition until its timeout", async () => {
  vi.useFakeTimers();
  const test = vi.fn(() => false);
  const done = vi.fn();
  lib.retry(test, done, 20, 100);
  vi.advanceTimersByTime(119);
  expect(done).not.toHaveBeenCalled();
  vi.advanceTimersByTime(1);
  expect(done).toHaveBeenCalledOnce();
  lib.retry(() => true, done);
  expect(done).toHaveBeenCalledTimes(2);
  vi.useRealTimers();
  await expect(lib.pretry(() => true)).resolves.toBeUndefined();
});

test("processArray runs its steps in order and stops at an error", async () => {
  const step = vi.fn(async (n: number) => (n === 2 ? Promise.reject(new Error("two")) : n * 10));
  expect(await lib.processArray([1, 3], step)).toEqual([10, 30]);
  await expect(lib.processArray([1, 2, 3], step)).rejects.toThrow("two");
  expect(step).toHaveBeenCalledTimes(4);
});

test("lazyEach reports each item and then the end, in order if requested", async () => {
  const order: number[] = [];
  const failures = await new Promise((resolve) =>
    lib.lazyEach({
      array: [30, 1, 10],
      syncCallbacks: true,
      action: ({ item, success, fail }) => void setTimeout(item === 1 ? fail : success, item),
      each: { success: (item) => order.push(item), fail: (item) => order.push(item) },
      all: { success: () => resolve("none"), fail: () => resolve("some") },
    }),
  );
  expect(order).toEqual([30, 1, 10]);
  expect(failures).toBe("some");
  const started: number[] = [];
  lib.lazyEach({
    array: [0, 0, 1],
    sync: true,
    action({ success }, i) {
      started.push(i);
      success();
    },
  });
  expect(started).toEqual([0, 1, 2]);
});

test("markup is removed, even if cleaning would create new markup", () => {
  expect(lib.superXSS("a & b")).toBe("a & b");
  expect(lib.superXSS('<b>bold</b><img src="/x.png" onerror="alert(1)">')).toBe('<b>bold</b><img src="/x.png">');
  expect(lib.clearStringXss("<b>word</b>")).toBe("word");
  for (const text of ["<<b>script>alert(1)<</b>/script>", "a<img src=x onerror=alert(1) ", "<", "<!-- <i>-->"])
    expect(lib.clearStringXss(text)).not.toMatch(/<(?:[a-z/!?]|$)/i);
  expect(lib.clearStringXss("1 < 2 > 0 <3")).toBe("1 < 2 > 0 <3");
  expect(lib.clearScripts("a<SCRIPT type=x>alert(1)</SCRIPT >b")).toBe("ab");
});

test.each([
  ["a tag is cut after 25 characters", lib.clearTagString("x".repeat(30)), "x".repeat(25)],
  ["a tag has no spaces, capitals or punctuation", lib.clearTagString("Hello, World!"), "hello_world"],
  ["separators in a tag are combined", lib.clearTagString("a  -  b_|"), "a_b_|"],
  ["a tag may be in any alphabet", lib.clearTagString("«Привет» МИР…"), "«привет»_мир"],
  ["MD5 gives hex digits", lib.MD5("[]"), "d751713988987e9331980363e24189ce"],
  ["a text is encoded in hex", lib.hexEncode("PAb"), "504162"],
  ["hex digits may stand for Cyrillic letters", lib.hexDecode(" c0ff5 "), "Ая"],
  ["rot13 replaces letters only, and returns capitals", lib.rot13("a1-b"), "N1-O"],
  ["toFixed removes rounding errors", lib.toFixed(0.1 + 0.2, 8), 0.3],
  ["toFixed rounds halves away from zero", lib.toFixed(-2.5, 0), -3],
  ["dround rounds halves up", lib.dround(-0.125, 2), -0.12],
  ["a version becomes a number that can be compared", lib.numfromreleasestring("1.12.345"), 1.1200345],
  ["trimrn keeps non-breaking spaces", lib.trimrn("\r\n\u00a0a\t "), "\u00a0a"],
  ["the sorted values of an object are its key", lib.toDeepKey({ a: 2, b: 10 }), "10.2"],
  ["a query without parameters is returned as text", lib.parameters("abc"), "abc"],
  ["a URL's parameters are decoded", lib.parameters("page?a=1!!2&b=x=%26%41", true), { a: "1&2", b: "x=%26A" }],
  ["a percent-encoded text in Base64 is decoded", lib.b64_to_utf8(btoa("%D0%B0")), "а"],
  [
    "elements are grouped, except for those without a key",
    lib.group([1, 0, 2, 3], (n) => n && (n % 2 ? "odd" : "even")),
    { odd: [1, 3], even: [2] },
  ],
  ["a group may have any name", lib.group(["constructor", "__proto__"], (name) => name).constructor, ["constructor"]],
  ["lastEls returns the last elements", lib.lastEls([0, 1, 2], 2), [1, 2]],
  ["nextEl stops at the last element", lib.nextEl(["a", "b", "c"], "c"), "c"],
  ["prevElCircle continues at the end", lib.prevElCircle(["a", "b", "c"], "a"), "c"],
])("%s", (_name, found, expected) => expect(found).toEqual(expected));

test("ids have the expected format, and random numbers stay within their limits", () => {
  expect(lib.makeid()).toMatch(/^[\da-f]{8}(-[\da-f]{4}){3}-[\da-f]{12}$/);
  expect(lib.makeid(true)).toMatch(/^[a-z]{32}$/i);
  expect(lib.makesystemid()).toMatch(/^afafafaf[\da-f]{24}$/);
  expect(lib.rand("3", 3)).toBe(3);
});
