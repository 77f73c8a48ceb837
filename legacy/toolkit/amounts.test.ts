import { expect, test } from "vitest";
import { readAmount, type AmountMask } from "./amounts";

const euro = { decimal: ",", thousands: ".", suffix: " m2" };

test.each<[typed: string, amount: number, mask?: AmountMask]>([
  ["0,25", 0.25],
  ["0,250", 0.25],
  ["1,5", 1.5],
  [".5", 0.5],
  ["1 500", 1500],
  ["1,500", 1500],
  ["1.500", 1.5],
  ["1.500,250", 1500.25],
  ["1 500,250", 1500.25],
  ["-$1,234,567.8", -1_234_567.8, { prefix: "$" }],
  ["1.500", 1500, euro],
  ["1.234,50 m2", 1234.5, euro],
  ["0.25", 0.25, euro],
  ["15", 15],
  ["none", 0],
])("%s is %d", (typed, amount, mask = {}) => expect(readAmount(typed, mask)).toBe(amount));
