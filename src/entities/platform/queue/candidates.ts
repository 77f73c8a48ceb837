/** Which of the account's outputs an action may spend. */
import { rand } from "#entities/platform/lib/random";
import type { Action } from "./action";
import { sumUnits, toUnits } from "./coins";
import { ActionOptions } from "./options";
import type { UnspentOutput } from "./unspents";

export const DUST = toUnits(ActionOptions.dustValue);
/** Units. Records that only pay a fee cost less. */
const SMALL_AMOUNT = 10;
/** Seconds. A list of outputs that is not older will do for a first attempt, and to estimate a fee. */
export const MAX_LIST_AGE = 60;

/** The addresses whose outputs are spent. The first gets the change. */
export function sourceAddresses(action: Action): string[] {
  const source = action.options.addresses?.(action, action.account) ?? [];
  return source.length ? source : [action.account.address];
}

/** The outputs on the source addresses. */
export function filterUnspents(action: Action, outputs: UnspentOutput[]): UnspentOutput[] {
  const source = sourceAddresses(action);
  return outputs.filter(({ address }) => source.includes(address));
}

/** A profile may spend every listed output. Other records need outputs with enough confirmations. */
export const usableOutputs = ({ account, object }: Action, source: string[]): UnspentOutput[] =>
  account.getActualUnspents(object.type === "userInfo" ? "withUnconfirmed" : true, source);

/** Loads the outputs if needed. Fails with the reason when there are none to spend. */
export async function findCandidates(action: Action, source: string[], forceReload: boolean): Promise<void> {
  const { account } = action;
  const hasUsable = () => usableOutputs(action, source).length > 0;
  if (hasUsable() && !forceReload) return;
  await account.updateUnspents(forceReload ? 0 : MAX_LIST_AGE);
  if (hasUsable()) return;
  const owned = filterUnspents(action, account.unspents.value);
  if (!owned.length && !account.unspents.willChange && account.actualBalance().total <= 0)
    throw account.unspents.updated ? "actions_noinputs" : "actions_inputs_not_updated";
  throw "actions_noinputs_wait";
}

/**
 * Chooses inputs that come near the value in coins, partly at random, so that devices sharing an account rarely choose
 * the same ones. Those in `shared` are always included.
 */
export function getBestInputs(
  outputs: readonly UnspentOutput[],
  value: number,
  shared: readonly UnspentOutput[] = [],
): UnspentOutput[] {
  const wanted = toUnits(value) || 1;
  const minCount = wanted < SMALL_AMOUNT && outputs.length > ActionOptions.optimizeUnspentsMax ? 5 : 0;
  const isEnoughForFloor = sumUnits(outputs) >= DUST;
  if (!isEnoughForFloor) console.warn("[action] the account's outputs are all dust");
  const target = Math.max(wanted, isEnoughForFloor ? DUST : 0);

  const others = outputs.filter((output) => !shared.includes(output));
  let candidates = others.map((output) => ({ output, units: toUnits(output.amount) }));
  const chosen = [...shared];
  let sum = sumUnits(shared);
  while (candidates.length && (sum < target || chosen.length < minCount)) {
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
