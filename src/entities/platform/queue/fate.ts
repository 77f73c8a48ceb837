/** What is to be done with a signed transaction, given what the nodes say of it. */
import { MAY_BE_SPENT, type Code } from "./failures.ts";

/** Numbers of nodes. */
export interface Word {
  /** They have it in a block. */
  confirmed: number;
  known: number;
  unknown: number;
  /** For whose word it waits. */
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
const FOR_REFUSALS = 5;
export const FOR_COINS = 200;

export function fateOf({ confirmed, known, unknown, silent }: Word, concern: Concern): Fate {
  const { refusal, attempts, spendsCoins, isReturn } = concern;
  if (confirmed) return known + unknown + silent > confirmed && attempts < FOR_COINS ? "open" : "arrived";
  if (known || refusal === undefined) return "open";
  if (silent && !isReturn && attempts < FOR_REFUSALS) return "open";
  return MAY_BE_SPENT.includes(refusal) && !spendsCoins ? "spent" : "refused";
}
