/**
 * What became of a transaction whose answer was lost, or that the nodes have lost. This is what keeps people from paying twice:
 *
 * - `send` stores a transaction's id before a node gets it. When the call fails, `afterFailure` asks all nodes for it.
 * - Where that leaves it open, also after a reload, each pass asks again: `findInterruptedSend`.
 * - One that was sent and then forgotten by the nodes is missing (`countLoss`), and looked for some time more (`followMissing`).
 * - A payment that was given up may still arrive. The next one looks for it first (`findGivenUp`), and spends one of its outputs
 *   (`claimedOutputs`), so that only one of the two can reach the chain.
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

const LOOK_AGAIN_MS = 10 * SECOND;
const ASK_OTHERS_MS = 3 * SECOND;
const MISSING_AFTER = 3;
const GIVE_UP_AFTER = 20 * MINUTE;
const DOUBT_WITHIN = 24 * HOUR;
/** The time-out, and nodes that are busy: the transaction may have arrived all the same. */
const NO_ANSWER: Code[] = [2000, 408, 429, -28, -1];
/** The chosen outputs may have been spent meanwhile, perhaps by this very transaction. */
export const MAY_BE_SPENT: Code[] = [-27, -26, -25, 16, 261];

const pause = (ms: number) => new Promise<void>((resolve) => setTimeout(resolve, ms));

/** Whether a failed call doesn't tell if the node has taken the transaction. */
export const isLostAnswer = (code: Code): boolean => typeof code !== "number" || NO_ANSWER.includes(code);

// ---- one that was just sent ----

/** Whether the transaction has arrived although the call failed. "open": nobody knows yet. */
export async function afterFailure(
  { account, spendsCoins }: Action,
  txid: string,
  code: Code,
): Promise<"arrived" | "open" | "refused"> {
  const isLost = isLostAnswer(code);
  if (isLost) await pause(LOOK_AGAIN_MS);
  if (!isLost && !spendsCoins && !MAY_BE_SPENT.includes(code)) return "refused";
  const { known, unknown, silent } = await lookUpWide(account.parent.api, txid);
  if (known) return "arrived";
  const isOpen = spendsCoins ? isLost || silent : isLost && !unknown;
  return isOpen ? "open" : "refused";
}

/** Gives false when no node has the transaction, so that it can be sent again. */
export async function findInterruptedSend(action: Action, txid: string): Promise<boolean> {
  const nodes = await lookUpWide(action.account.parent.api, txid);
  if (nodes.known) action.markSent(txid);
  else if (!nodes.unknown) throw "actions_waitConfirmation";
  else if (!action.spendsCoins) action.forgetSend();
  return nodes.known > 0;
}

// ---- one that a node has taken ----

/** One node alone could say that it has passed coins on. It isn't left in doubt for ever by another that never answers. */
export async function isUndisputed({ account, transaction, sent }: Action): Promise<boolean> {
  const { unknown, silent } = await lookUpWide(account.parent.api, transaction!);
  return !unknown && (!silent || !isWithin(sent, DOUBT_WITHIN));
}

/** No node knows it. */
export function countLoss(action: Action): Code {
  const { options, account } = action;
  action.attempts++;
  if (action.attempts < MISSING_AFTER) return "newAttempt";
  const isFollowedUp = options.rejectedAsk || options.sendAgain;
  if (!isFollowedUp) action.sent = action.transaction = null;
  const code = action.reject(isFollowedUp ? "actions_rejectedFromNodes" : "actions_rejectedFromNodes_ignore");
  options.change?.(action, account);
  action.announce();
  return code;
}

export async function followMissing(action: Action): Promise<void> {
  const { rejectedAsk, sendAgain } = action.options;
  if (!sendAgain && !rejectedAsk) return action.rejectedByUser();
  if (!action.sent || !action.transaction || isWithin(action.sent, GIVE_UP_AFTER)) return;
  if (action.spendsCoins) {
    // one that waits for its block isn't lost, even where a node has not heard of it
    const { known, unknown } = await lookUpWide(action.account.parent.api, action.transaction);
    if (known) resume(action);
    else if (unknown) action.rejectedByUser(); // no screen asks whether to pay a second time
    return;
  }
  const answer = await action.checkTransactionWide().catch(() => 0);
  if (answer > 0) action.setCompleted();
  else if (answer === 0) action.checkInAnotherSession = true;
  else if (sendAgain) action.sendAgain();
  else action.rejectedByUser();
}

// ---- one that was given up ----

/** A node has it after all. */
export function resume(action: Action): void {
  turnUp(action);
  action.attempts = 0;
  action.markSent((action.transaction ?? action.ttxid)!);
}

export function turnUp(action: Action): void {
  // a missing one is still being followed, and nobody was told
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
    const looking = lookUpWide(api, (earlier.transaction ?? earlier.ttxid)!);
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
 * One output for each action of the kind that was given up: it would spend that one too. The chain lets an output be spent
 * once, so a new transaction that spends them all takes the place of those.
 */
export function claimedOutputs({ account, object }: Action, outputs: UnspentOutput[]): UnspentOutput[] {
  const claimed: UnspentOutput[] = [];
  for (const { inputs } of givenUp(account, object.type)) {
    const keys = new Set(believed(account, inputs).map(keyOf));
    const isSpent = (output: UnspentOutput) => keys.has(keyOf(output));
    const [surest] = outputs.filter(isSpent).toSorted(surestFirst);
    if (surest && !claimed.some(isSpent)) claimed.push(surest);
  }
  return claimed;
}
