import { expect, test } from "vitest";
import { outcomeOf, type BroadcastState, type TransactionOutcome, type NodeCounts } from "./outcome";

const [WRONG, SPENT] = [64, -25];
const record = { spendsCoins: false };
const coins = { spendsCoins: true };

test.each<[string, TransactionOutcome, Partial<NodeCounts>, Partial<BroadcastState>]>([
  ["all nodes have it in a block", "confirmed", { confirmed: 2, known: 2 }, coins],
  ["the only responding node has a record in a block", "confirmed", { confirmed: 1, known: 1 }, record],
  ["the other node doesn't know it", "pending", { confirmed: 1, known: 1, unknown: 1 }, { attempts: 100 }],
  [
    "a payment, and the other node doesn't respond",
    "pending",
    { confirmed: 1, known: 1, silent: 1 },
    { ...coins, attempts: 100 },
  ],
  ["the same, hours later", "confirmed", { confirmed: 1, known: 1, silent: 1 }, { ...coins, attempts: 200 }],
  ["only one of two has it in a block", "pending", { confirmed: 1, known: 2 }, { ...coins, attempts: 100 }],
  ["one has it, the other refuses it", "pending", { known: 1, unknown: 1 }, { refusal: SPENT, attempts: 300 }],
  ["no refusal yet", "pending", { unknown: 1, silent: 1 }, { attempts: 300 }],
  ["a node refuses a record", "refused", { unknown: 1 }, { refusal: WRONG }],
  ["one of two nodes refuses a payment", "pending", { unknown: 1, silent: 1 }, { ...coins, refusal: WRONG }],
  ["a record whose inputs are spent", "spent", { unknown: 2 }, { refusal: SPENT }],
  ["a payment whose inputs are spent", "refused", { unknown: 2 }, { ...coins, refusal: SPENT }],
  [
    "one of two nodes refuses a refund",
    "refused",
    { unknown: 1, silent: 1 },
    { ...coins, refusal: SPENT, isRefund: true },
  ],
])("%s: %s", (_case, outcome, replies, attempt) => {
  const nobody = { confirmed: 0, known: 0, unknown: 0, silent: 0 };
  expect(outcomeOf({ ...nobody, ...replies }, { ...record, attempts: 1, ...attempt })).toBe(outcome);
});
