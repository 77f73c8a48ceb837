import { expect, test } from "vitest";
import { fateOf, type Concern, type Fate, type Word } from "./fate.ts";

const [WRONG, SPENT] = [64, -25];
const record = { spendsCoins: false };
const coins = { spendsCoins: true };

test.each<[string, Fate, Partial<Word>, Partial<Concern>]>([
  ["all have it in a block", "arrived", { confirmed: 2, known: 2 }, coins],
  ["a record of one that answers", "arrived", { confirmed: 1, known: 1 }, record],
  ["but not while the other denies it", "open", { confirmed: 1, known: 1, unknown: 1 }, { attempts: 100 }],
  ["coins of which the other says nothing", "open", { confirmed: 1, known: 1, silent: 1 }, { ...coins, attempts: 100 }],
  ["the same hours later", "arrived", { confirmed: 1, known: 1, silent: 1 }, { ...coins, attempts: 200 }],
  ["one alone says that it is in a block", "open", { confirmed: 1, known: 2 }, { ...coins, attempts: 100 }],
  ["one has it, though the other refuses it", "open", { known: 1, unknown: 1 }, { refusal: SPENT, attempts: 300 }],
  ["no node has answered", "open", { unknown: 1, silent: 1 }, { attempts: 300 }],
  ["one refuses a record", "refused", { unknown: 1 }, { refusal: WRONG }],
  ["coins that one node refuses", "open", { unknown: 1, silent: 1 }, { ...coins, refusal: WRONG }],
  ["a record whose coins are gone", "spent", { unknown: 2 }, { refusal: SPENT }],
  ["a payment whose coins are gone", "refused", { unknown: 2 }, { ...coins, refusal: SPENT }],
  ["a return that one refuses", "refused", { unknown: 1, silent: 1 }, { ...coins, refusal: SPENT, isReturn: true }],
])("%s: %s", (_case, fate, word, concern) => {
  const nobody = { confirmed: 0, known: 0, unknown: 0, silent: 0 };
  expect(fateOf({ ...nobody, ...word }, { ...record, attempts: 1, ...concern })).toBe(fate);
});
