import { expect, test } from "vitest";
import { formatNuvot, formatUnits, parseAmount } from "./amounts";

test.each([
  ["1,5", 150_000_000],
  ["1.5", 150_000_000],
  [" 0.29 ", 29_000_000],
  [",00000001", 1],
  ["12", 1_200_000_000],
  ["", null],
  [".", null],
  ["0", null],
  ["-1", null],
  ["1e3", null],
  ["1,000.5", null],
  ["1.5.2", null],
  ["0.123456789", null],
  ["99999999999", null],
])("%o is read as %s units", (text, units) => expect(parseAmount(text)).toBe(units));

test.each([
  [1, "0.00000001"],
  [234_000, "0.00234"],
  [2_000_000_000, "20"],
  [100_000_001, "1.00000001"],
])("%i units are %s", (units, text) => expect(formatUnits(units)).toBe(text));

test.each([
  [null, "0"],
  [-1, "0"],
  [2, "2.00"],
  [1.239, "1.23"],
  [0.99999, "0.9999"],
  [0.25, "0.25"],
  [0.00012, "0.00012"],
])("a balance of %s reads %s", (coins, text) => expect(formatNuvot(coins)).toBe(text));
