/** When an output may be spent, and which goes first. */
import type { UnspentOutput } from "./unspents.ts";

/** Until the given number of confirmations an output may still vanish, or a node refuses to have it spent. */
const RECORD_CONFIRMATIONS = 11;
const REWARD_CONFIRMATIONS = 100;

export function checkUnspentReadyBlockChain(output: UnspentOutput): boolean {
  const { confirmations, coinbase, coinstake, halvtx } = output;
  if (confirmations === undefined) return true;
  if (coinbase || coinstake) return confirmations >= REWARD_CONFIRMATIONS;
  return confirmations >= (halvtx ? RECORD_CONFIRMATIONS : 1);
}

/** Nothing is told of what one node alone could be asked about. */
const FROM_SURE_TO_DOUBTFUL: UnspentOutput["witness"][] = ["found", "likely", undefined, "missing"];
export const doubtOf = ({ witness }: UnspentOutput): number => FROM_SURE_TO_DOUBTFUL.indexOf(witness);
/** Then the largest. */
export const surestFirst = (a: UnspentOutput, b: UnspentOutput): number =>
  doubtOf(a) - doubtOf(b) || b.amount - a.amount;
