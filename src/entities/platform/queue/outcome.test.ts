import { expect, test } from "vitest";
import { outcomeOf, type BroadcastState, type TransactionOutcome, type NodeCounts } from "./outcome";

const [WRONG, SPENT] = [64, -25];
const record = { spendsCoins: false };
const coins = { spendsCoins: true };

test.each<[string, TransactionOutcome, Partial<NodeCounts>, Partial<BroadcastState>]>([
  ["all have it in a block", "confirmed", { confirmed: 2, known: 2 }, coins],
  ["a record of one that answers", "confirmed", { confirmed: 1, known: 1 }, record],
  ["but not while the other denies it", "pending", { confirmed: 1, known: 1, unknown: 1 }, { attempts: 100 }],
  [
    "coins of which the other says nothing",
    "pending",
    { confirmed: 1, known: 1, silent: 1 },
    { ...coins, attempts: 100 },
  ],
  ["the same hours later", "confirmed", { confirmed: 1, known: 1, silent: 1 }, { ...coins, attempts: 200 }],
  ["one alone says that it is in a block", "pending", { confirmed: 1, known: 2 }, { ...coins, attempts: 100 }],
  ["one has it, though the other refuses it", "pending", { known: 1, unknown: 1 }, { refusal: SPENT, attempts: 300 }],
  ["no node has answered", "pending", { unknown: 1, silent: 1 }, { attempts: 300 }],
  ["one refuses a record", "refused", { unknown: 1 }, { refusal: WRONG }],
  ["coins that one node refuses", "pending", { unknown: 1, silent: 1 }, { ...coins, refusal: WRONG }],
  ["a record whose coins are gone", "spent", { unknown: 2 }, { refusal: SPENT }],
  ["a payment whose coins are gone", "refused", { unknown: 2 }, { ...coins, refusal: SPENT }],
  ["a refund that one refuses", "refused", { unknown: 1, silent: 1 }, { ...coins, refusal: SPENT, isRefund: true }],
])("%s: %s", (_case, fate, replies, attempt) => {
  const nobody = { confirmed: 0, known: 0, unknown: 0, silent: 0 };
  expect(outcomeOf({ ...nobody, ...replies }, { ...record, attempts: 1, ...attempt })).toBe(fate);
});
