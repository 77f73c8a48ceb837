/**
 * Whatever is signed may arrive, since some node may have kept it. Only another transaction that spends one of its outputs stops it:
 * the chain has one of the two then, never both. So a newer change spends an output of the older one, and coins that were refused or
 * called off are sent back to their owner, whose next payment spends what has come back.
 */
import { bitcoin } from "../chain/index.ts";
import { Transaction } from "../records/index.ts";
import type { Action } from "./action.ts";
import { ATTEMPTS_FOR_COINS } from "./fate.ts";
import { keyOf, lookUpWide } from "./lookup.ts";
import { followBack } from "./ownHistory.ts";
import { spentBy } from "./provenOutputs.ts";
import { doubtOf } from "./readiness.ts";
import type { UnspentOutput } from "./unspents.ts";

const MOST_SEARCHED = 50;

/** Whether it spends what is left over of another that is on its way itself. */
export const needsOther = ({ account, inputs }: Action): boolean =>
  account.getActions(undefined, ({ isCurrent, txid }) => isCurrent && inputs.some((input) => input.txid === txid))
    .length > 0;

/** Sends the coins back, unless that is on its way. Until the chain has either of the two, nobody can tell which. */
export function takeBack({ account, id }: Action): void {
  const isReturn = ({ settings, isOnItsWay }: Action) => settings.takesBack === id && isOnItsWay;
  if (!account.getActions("transaction", isReturn).length) account.addAction(new Transaction(), 1, { takesBack: id });
}

/** What should take coins back is refused: a node has the payment, which goes on then, or what it needs is gone. */
export async function endReturn(action: Action, silent: number): Promise<void> {
  const { account, settings, attempts } = action;
  const payment = account.getActionById(settings.takesBack!);
  const nodes = payment && (await lookUpWide(account.parent.api, payment.txid!));
  if (payment && !nodes?.known && silent && attempts < ATTEMPTS_FOR_COINS) {
    await account.loadUnspents();
    await findRivals(payment, account.getActualUnspents(true)); // another device has spent them
    action.markChangeListed();
    if (payment.stage === "refunding") payment.markReplaced();
    throw "actions_waitConfirmation";
  }
  action.markConflicted();
  if (!payment) return;
  if (!nodes?.known) return payment.markConflicted();
  payment.retry();
  payment.markSent();
}

/** The chain has taken this one, so others with an output of it can't come any more. */
export function endReplaced(action: Action): void {
  const spent = new Set(action.inputs.map(keyOf));
  const isReplaced = (other: Action) =>
    other !== action && other.canBeMined && other.inputs.some((input) => spent.has(keyOf(input)));
  for (const other of action.account.getActions(undefined, isReplaced)) {
    if (other.isCurrent && !other.spendsCoins)
      other.discardTransaction(); // an older change has come first: this one is signed anew
    else other.markConflicted();
  }
}

/**
 * For each payment of the same kind that was given up, a coin that there is only if that one doesn't arrive: it comes from another
 * transaction with an output of that one. Whoever spends it never pays beside that one.
 */
export async function findRivals({ account, object }: Action, coins: UnspentOutput[]): Promise<Set<string>> {
  const newest = coins.toSorted((a, b) => (a.confirmations ?? 0) - (b.confirmations ?? 0)).slice(0, MOST_SEARCHED);
  const find = async ({ hex, txid, inputs }: Action) => {
    const spent = new Set(inputs.map(keyOf));
    const since = hex ? bitcoin.Transaction.fromHex(hex).nTime - 1 : 0;
    for (const coin of newest) {
      const { own } = await followBack(account.parent.provenOutputs, account.address, [[coin]], since);
      const others = own.filter((made) => made.getId() !== txid);
      if (others.flatMap(spentBy).some((input) => spent.has(keyOf(input)))) return keyOf(coin);
    }
    throw "actions_inputs_not_updated";
  };
  const isFailed = ({ stage }: Action) => stage === "refunding" || stage === "refunded";
  return new Set(await Promise.all(account.getActions(object.type, isFailed).map(find)));
}

/**
 * One output for each transaction that must not arrive beside this one. What an earlier transaction of this action has claimed comes
 * first in its inputs, and is claimed again.
 */
export function claimedOutputs(action: Action, outputs: UnspentOutput[]): UnspentOutput[] {
  const { account, inputs } = action;
  const older = account.getActions(undefined, ({ canBeMined, isCurrent }) => canBeMined && !isCurrent);
  const claimed: UnspentOutput[] = [];
  for (const spent of [inputs, ...older.map((other) => other.inputs)]) {
    const listed = spent.flatMap((input) => outputs.find((output) => keyOf(output) === keyOf(input)) ?? []);
    const [surest] = listed.toSorted((a, b) => doubtOf(a) - doubtOf(b));
    if (surest && !listed.some((output) => claimed.includes(output))) claimed.push(surest);
  }
  return claimed;
}
