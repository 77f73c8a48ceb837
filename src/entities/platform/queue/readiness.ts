/** Which outputs have enough confirmations, and which are spent first. */
import type { UnspentOutput } from "./unspents";

/** With fewer confirmations, nodes refuse to have it spent, or a reorganisation may still remove it. */
const RECORD_CONFIRMATIONS = 11;
const REWARD_CONFIRMATIONS = 100;

export function checkUnspentReadyBlockChain(output: UnspentOutput): boolean {
  const { confirmations, coinbase, coinstake, halvtx } = output;
  if (confirmations === undefined) return true;
  if (coinbase || coinstake) return confirmations >= REWARD_CONFIRMATIONS;
  return confirmations >= (halvtx ? RECORD_CONFIRMATIONS : 1);
}

const MOST_CERTAIN_FIRST: UnspentOutput["witness"][] = ["found", "likely", undefined, "missing"];
export const uncertaintyOf = ({ witness }: UnspentOutput): number => MOST_CERTAIN_FIRST.indexOf(witness);
/** The most certain outputs first, and of these the largest. */
export const byCertainty = (a: UnspentOutput, b: UnspentOutput): number =>
  uncertaintyOf(a) - uncertaintyOf(b) || b.amount - a.amount;
