import { expect, test } from "vitest";
import { hideString } from "./format";
import { compressedNumber, formatBytes, syntaxHighlight, vis } from "./values";

test.each<[Parameters<typeof compressedNumber>, string | 0]>([
  [[""], 0],
  [[999.6], "1K"],
  [[1499999], "2M"],
  [[-1500], "-2K"],
  [[1500, 1], "1.5K"],
  [[1234567, 2], "1.23M"],
  [[1_000_000, 2], "1M"],
  [[0.256, 2], "0.26"],
  [[5e12], "5000B"],
  [[5000, 0, 9999], "5000"],
  [["x"], "NaN"],
])("%j is shortened to %s", (values, text) => {
  expect(compressedNumber(...values)).toBe(text);
});

test.each<[Parameters<typeof vis>, unknown]>([
  [[0.256, "percent", 1], "25.6 %"],
  [[-1234.5, "dollars", 2], "-$ 1,234.50"],
  [["x", "number", 2], "0.00"],
  [[null, "number"], "&mdash;"],
  [[1234567, "number"], "1,234,567"],
  [[26, "range0-100"], "<50%"],
  [[30, "range0-100"], undefined],
  [["", "yesno"], "No"],
  [[null, "yesno"], ""],
  [[2, "yesno12"], "No"],
  [["maybe", "yesno"], "maybe"],
  [["202401021530", "date"], "2024 JAN 02, 15:30"],
  [["2024010215", "date"], "2024 JAN 02, 15H"],
  [["202401", "date"], "2024 JAN"],
  [[5, ""], 5],
])("%j is formatted as %s", (values, text) => {
  expect(vis(...values)).toBe(text);
});

test("file sizes are shown in the largest unit", () => {
  expect([0, 1023, 1536, 1024 ** 2 - 1].map((size) => formatBytes(size))).toEqual([
    "0 Bytes",
    "1023 Bytes",
    "1.5 KB",
    "1024 KB",
  ]);
});

test("the first two thirds of a text can be hidden", () => expect(hideString("abcdef")).toBe("****ef"));

test("JSON is highlighted by types, and its texts are escaped", () => {
  const marked = syntaxHighlight({ "<a>": [true, null, -1.5e3, "b: 1"] });
  expect([...marked.matchAll(/class="(\w+)">([^<]*)</g)].map(([, name, token]) => `${name} ${token}`)).toEqual([
    'key "&lt;a&gt;":',
    "boolean true",
    "null null",
    "number -1500",
    'string "b: 1"',
  ]);
});
