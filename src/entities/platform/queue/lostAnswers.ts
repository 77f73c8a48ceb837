/**
 * What is signed is handed over until it arrives (`sending.ts`). This is about what is not: it was refused, no node took it in time,
 * or there is a newer change of the same. Since some node may have kept it, the next one looks for it first where coins are spent
 * (`findGivenUp`), and spends one of its outputs (`claimedOutputs`), so that only one of the two can reach the chain.
 *
 * And `wallet/transfers.ts` begins no transfer before the end of the last one is known.
 */
import type { Account } from "./account.ts";
import type { Action } from "./action.ts";
import type { Code } from "./failures.ts";
import { keyOf, lookUpWide } from "./lookup.ts";
import type { NodeClient } from "./page.ts";
import { HOUR, isWithin, MINUTE, SECOND } from "./times.ts";
import { surestFirst } from "./readiness.ts";
import type { UnspentOutput } from "./unspents.ts";

const ASK_OTHERS_MS = 3 * SECOND;
export const GIVE_UP_AFTER = 20 * MINUTE;
const DOUBT_COINS = 24 * HOUR;
const DOUBT_RECORDS = 5 * MINUTE;
/** The time-out, and nodes that are busy: the transaction may have arrived all the same. */
const NO_ANSWER: Code[] = [2000, 408, 429, -28, -1];
/** The chosen outputs may have been spent meanwhile, perhaps by this very transaction. */
export const MAY_BE_SPENT: Code[] = [-27, -26, -25, 16, 261];

const pause = (ms: number) => new Promise<void>((resolve) => setTimeout(resolve, ms));

/** Whether a failed call doesn't tell if the node has taken the transaction. */
export const isLostAnswer = (code: Code): boolean => typeof code !== "number" || NO_ANSWER.includes(code);

/** One that must not be handed over again, or can't, since an earlier version has not kept it. Ends it when no node has it. */
export async function lookForLast(action: Action): Promise<void> {
  const { known, unknown } = await lookUpWide(action.account.parent.api, action.txid!);
  if (known && !action.transaction) return action.markSent();
  if (known || !unknown || isWithin(action.sent, GIVE_UP_AFTER)) throw "actions_waitConfirmation";
  if (action.settings.isOutdated) throw action.reject("actions_collision");
  if (action.spendsCoins) throw action.reject("actions_rejectedFromNodes_ignore");
  action.forgetSend();
  throw "newAttempt";
}

/** One node alone could say that it has passed it on. It isn't left in doubt for ever by another that never answers. */
export async function isUndisputed({ account, transaction, sent, spendsCoins }: Action): Promise<boolean> {
  const { unknown, silent } = await lookUpWide(account.parent.api, transaction!);
  return !unknown && (!silent || !isWithin(sent, spendsCoins ? DOUBT_COINS : DOUBT_RECORDS));
}

// ---- one that was given up ----

/** A node has it after all. */
export function resume(action: Action): void {
  turnUp(action);
  action.markSent();
}

export function turnUp(action: Action): void {
  if (action.stage === "givenUp") action.settings.hasTurnedUp = true;
  action.rejected = null;
}

const shareInput = (one: Action, other: Action): boolean => {
  const keys = new Set(one.inputs?.map(keyOf));
  return Boolean(other.inputs?.some((input) => keys.has(keyOf(input))));
};

/** Those that may still arrive: until the chain has another in their place, the nodes may lose that one. */
const givenUp = (account: Account, type: string): Action[] =>
  account.getActions(type, ({ mayTurnUp, inputs }) => mayTurnUp && Boolean(inputs?.length));

/** The chain has taken this one, so those can't come any more. */
export function endReplaced(action: Action): void {
  const others = action.account.getActions(undefined, (other) => other.mayTurnUp && shareInput(action, other));
  for (const other of others) other.inputs = [];
}

/**
 * An output that one node alone lists, and that all refused to have spent, twice, is made up: it must not hold up the next one.
 * Where answers were lost, one may list it because the other has the transaction already.
 */
function believed(account: Account, inputs: UnspentOutput[] = []): UnspentOutput[] {
  const isLone = ({ witness }: UnspentOutput) => witness === "likely" || witness === "missing";
  const lone = new Set(account.unspents.value.filter(isLone).map(keyOf));
  const isRefused = ({ mayTurnUp, rejected }: Action) => mayTurnUp && MAY_BE_SPENT.includes(rejected!);
  const tried = account.getActions(undefined, isRefused).flatMap((action) => action.inputs ?? []);
  const tries = (key: string) => tried.filter((output) => keyOf(output) === key).length;
  return inputs.filter((input) => !lone.has(keyOf(input)) || tries(keyOf(input)) < 2);
}

/**
 * What was given up may have arrived since: before there is another, the user must know. It is looked for after the outputs were
 * listed. Where no node has it, either the new transaction spends an output which that one needs, or that one can't come any
 * more, since all nodes say that none of its outputs is left.
 */
export async function findGivenUp({ account, object }: Action, inputs: UnspentOutput[]): Promise<void> {
  const { api } = account.parent;
  const spent = new Set(inputs.map(keyOf));
  for (const earlier of givenUp(account, object.type)) {
    const isReplaced = earlier.inputs!.some((input) => spent.has(keyOf(input)));
    const looking = lookUpWide(api, earlier.txid!);
    const nodes = await (isReplaced ? Promise.race([looking, pause(ASK_OTHERS_MS)]) : looking);
    if (nodes?.known) {
      resume(earlier);
      earlier.settings.hasTurnedUp = true;
    } else if (!isReplaced && (nodes!.silent || (await maySpend(api, believed(account, earlier.inputs)))))
      throw "actions_inputs_not_updated";
  }
  const late = account.getActions(object.type, ({ settings }) => Boolean(settings.hasTurnedUp));
  for (const action of late) {
    delete action.settings.hasTurnedUp;
    action.save();
  }
  if (late.length) throw "actions_arrivedLate";
}

/** Whether some node lists one of the outputs as unspent, or doesn't tell. */
async function maySpend(api: NodeClient, outputs: UnspentOutput[]): Promise<boolean> {
  const keys = new Set(outputs.map(keyOf));
  const addresses = [...new Set(outputs.map(({ address }) => address))];
  const answers = Object.values(await api.rpcwide("txunspent", [addresses, 1, 9_999_999]));
  const isSpent = (listed: unknown) => !Array.isArray(listed) || !listed.some((output) => keys.has(keyOf(output)));
  return !answers.every(({ data, error }) => !error && isSpent(data));
}

/**
 * One output for each action that must not arrive beside this one: a payment that was given up, a change that this one replaces.
 * The chain lets an output be spent once, so a transaction that spends them all takes the place of those.
 */
export function claimedOutputs(action: Action, outputs: UnspentOutput[]): UnspentOutput[] {
  const { account, object, subject, spendsCoins, refused } = action;
  const isOutdated = (other: Action) =>
    other.hasLeft && other.subject === subject && (other.givesWay || (!other.transaction && !other.isOnItsWay));
  const outdated = subject ? account.getActions(undefined, isOutdated) : [];
  const claimed: UnspentOutput[] = [];
  for (const { inputs } of [...(spendsCoins ? givenUp(account, object.type) : []), ...outdated, { inputs: refused }]) {
    const keys = new Set(believed(account, inputs).map(keyOf));
    const isSpent = (output: UnspentOutput) => keys.has(keyOf(output));
    const [surest] = outputs.filter(isSpent).toSorted(surestFirst);
    if (surest && !claimed.some(isSpent)) claimed.push(surest);
  }
  return claimed;
}
