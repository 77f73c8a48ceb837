/** What is to be done with a signed transaction, given what the nodes say of it. */
import { MAY_BE_SPENT, type Code } from "./failures.ts";

/** Numbers of nodes. */
export interface Word {
  /** They have it in a block. */
  confirmed: number;
  known: number;
  unknown: number;
  silent: number;
}

export interface Concern {
  /** Why a node doesn't take it. */
  refusal?: Code;
  /** How often nodes have been asked. */
  attempts: number;
  spendsCoins: boolean;
  /** It takes coins back. */
  isReturn?: boolean;
}

export type Fate = "arrived" | "open" | "spent" | "refused";

/**
 * So often nodes are asked, about once a minute, before the word of one counts alone. Only what a page has asked counts, since the device's
 * clock may jump.
 */
const FOR_RECORDS = 20;
const FOR_COINS = 200;

export function fateOf({ confirmed, known, unknown, silent }: Word, concern: Concern): Fate {
  const { refusal, attempts, spendsCoins, isReturn } = concern;
  const isAlone = known + unknown + silent > confirmed;
  if (confirmed) return isAlone && attempts < (unknown || spendsCoins ? FOR_COINS : FOR_RECORDS) ? "open" : "arrived";
  if (known || refusal === undefined) return "open";
  const isSpent = MAY_BE_SPENT.includes(refusal);
  if (silent && attempts < (isReturn ? FOR_COINS : FOR_RECORDS)) return "open";
  return isSpent && !spendsCoins ? "spent" : "refused";
}
