/** What is to be done with a signed transaction, given what the nodes say of it. */
import { MAY_BE_SPENT, type Code } from "./failures.ts";

/** Numbers of nodes. */
export interface Word {
  /** They have it, in a block or not yet. */
  known: number;
  /** Those of them that have it in a block. */
  confirmed: number;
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
 * After so many attempts, about one a minute, the word of one node is enough. Only what a page has asked counts, since the device's
 * clock may jump.
 */
const ATTEMPTS_FOR_REFUSAL = 5;
export const ATTEMPTS_FOR_COINS = 200;

export function fateOf({ confirmed, known, unknown, silent }: Word, concern: Concern): Fate {
  const { refusal, attempts, spendsCoins, isReturn } = concern;
  const haveAllConfirmed = known + unknown + silent <= confirmed;
  if (confirmed) return haveAllConfirmed || attempts >= ATTEMPTS_FOR_COINS ? "arrived" : "open";
  if (known || refusal === undefined) return "open";
  const waitsForSilent = silent !== 0 && !isReturn && attempts < ATTEMPTS_FOR_REFUSAL;
  if (waitsForSilent) return "open";
  return MAY_BE_SPENT.includes(refusal) && !spendsCoins ? "spent" : "refused";
}
