/** Which of the account's outputs an action may spend. */
import { rand } from "../lib/random.ts";
import type { Action } from "./action.ts";
import { sumUnits, toUnits } from "./coins.ts";
import { ActionOptions } from "./options.ts";
import type { UnspentOutput } from "./unspents.ts";

export const DUST = toUnits(ActionOptions.dustValue);
const SMALL_AMOUNT = 10;
/** Outputs that have been listed within so many seconds are good enough for a first try, and to reckon a fee. */
export const RECENT = 60;

/** The first of them gets the change. */
export function sourceAddresses(action: Action): string[] {
  const source = action.options.addresses?.(action, action.account) ?? [];
  return source.length ? source : [action.account.address];
}

/** The outputs on the kind's own source addresses. */
export function filterUnspents(action: Action, outputs: UnspentOutput[]): UnspentOutput[] {
  const source = sourceAddresses(action);
  return outputs.filter(({ address }) => source.includes(address));
}

/** A newcomer's profile must not wait for the confirmation of the coins that it was given. */
export const usableOutputs = ({ account, object }: Action, source: string[]): UnspentOutput[] =>
  account.getActualUnspents(object.type === "userInfo" ? "withUnconfirmed" : true, source);

/** Sees to it that there are some, or tells why not. */
export async function findCandidates(action: Action, source: string[], loadsAnew: boolean): Promise<void> {
  const { account } = action;
  const areThere = () => usableOutputs(action, source).length > 0;
  if (areThere() && !loadsAnew) return;
  await account.updateUnspents(loadsAnew ? 0 : RECENT);
  if (areThere()) return;
  const owned = filterUnspents(action, account.unspents.value);
  if (!owned.length && !account.unspents.willChange && account.actualBalance().total <= 0)
    throw account.unspents.updated ? "actions_noinputs" : "actions_inputs_not_updated";
  throw "actions_noinputs_wait";
}

/**
 * Chooses inputs that come near the value in coins. Some chance keeps tabs and devices that share an account from always
 * choosing the same ones. Those in `claimed` are among them in any case.
 */
export function getBestInputs(
  outputs: readonly UnspentOutput[],
  value: number,
  claimed: readonly UnspentOutput[] = [],
): UnspentOutput[] {
  const wanted = toUnits(value) || 1;
  const least = wanted < SMALL_AMOUNT && outputs.length > ActionOptions.optimizeUnspentsMax ? 5 : 0;
  const isEnoughForFloor = sumUnits(outputs) >= DUST;
  if (!isEnoughForFloor) console.warn("[action] the account's outputs are all dust");
  const target = Math.max(wanted, isEnoughForFloor ? DUST : 0);

  const others = outputs.filter((output) => !claimed.includes(output));
  let candidates = others.map((output) => ({ output, units: toUnits(output.amount) }));
  const chosen = [...claimed];
  let sum = sumUnits(claimed);
  while (candidates.length && (sum < target || chosen.length < least)) {
    const shortfall = Math.max(target - sum, 0);
    const distance = ({ units }: { units: number }) => Math.abs(units - shortfall);
    const nearest = candidates.toSorted((a, b) => distance(a) - distance(b)).slice(0, 5);
    const pick = nearest[rand(0, nearest.length - 1)];
    chosen.push(pick.output);
    sum += pick.units;
    candidates = candidates.filter((candidate) => candidate !== pick);
  }
  return chosen;
}
