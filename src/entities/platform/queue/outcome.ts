/** Decides how to go on with a signed transaction, given the replies of the nodes. */
import { MAY_BE_SPENT, type Code } from "./failures";

/** How many nodes gave which reply. */
export interface NodeCounts {
  /** Have it, in the mempool or in a block. */
  known: number;
  /** Have it in a block. */
  confirmed: number;
  unknown: number;
  /** No conclusive reply yet. */
  silent: number;
}

export interface BroadcastState {
  /** Why a node refuses it. */
  refusal?: Code;
  /** How often nodes have replied so far. */
  attempts: number;
  spendsCoins: boolean;
  isRefund?: boolean;
}

export type TransactionOutcome =
  | "confirmed"
  /** Ask again later. */
  | "pending"
  /** Its inputs are spent: sign another. */
  | "spent"
  | "refused";

/**
 * After so many attempts, about one a minute, one node's reply is enough. Attempts are counted, not minutes, since the
 * clock of the device may jump.
 */
const ATTEMPTS_FOR_REFUSAL = 5;
export const ATTEMPTS_FOR_COINS = 200;

export function outcomeOf(
  { confirmed, known, unknown, silent }: NodeCounts,
  attempt: BroadcastState,
): TransactionOutcome {
  const { refusal, attempts, spendsCoins, isRefund } = attempt;
  const haveAllConfirmed = known + unknown + silent <= confirmed;
  if (confirmed) return haveAllConfirmed || attempts >= ATTEMPTS_FOR_COINS ? "confirmed" : "pending";
  if (known || refusal === undefined) return "pending";
  const waitsForSilent = silent !== 0 && !isRefund && attempts < ATTEMPTS_FOR_REFUSAL;
  if (waitsForSilent) return "pending";
  return MAY_BE_SPENT.includes(refusal) && !spendsCoins ? "spent" : "refused";
}
