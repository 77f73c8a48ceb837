/**
 * A signed transaction can be mined at any time, since some node may have kept it. Only a conflicting one rules that
 * out: both spend the same output, so the chain takes one of them, never both. That is why
 * - a newer action on the same subject shares an input with the older one that it replaces,
 * - a payment that failed or was cancelled is double-spent back to its sender: its refund,
 * - and the next payment spends the refund, or whatever else descends from a conflict with the failed one.
 */
import { bitcoin } from "#entities/platform/chain/index";
import { Transaction } from "#entities/platform/records/index";
import type { Action } from "./action";
import { ATTEMPTS_FOR_COINS } from "./outcome";
import { outpointOf, lookUpAtAllNodes } from "./lookup";
import { traceInputs } from "./ownTransactions";
import { spentBy } from "./verifiedTransactions";
import { uncertaintyOf } from "./readiness";
import type { UnspentOutput } from "./unspents";

const MAX_SEARCHED = 50;

/** Whether the action spends the change of another pending one. */
export const spendsUnconfirmed = ({ account, inputs }: Action): boolean =>
  account.getActions(undefined, ({ isCurrent, txid }) => isCurrent && inputs.some((input) => input.txid === txid))
    .length > 0;

/** Queues a refund of the payment, unless there is one. */
export function refund({ account, id }: Action): void {
  const isRefund = ({ settings, isOnItsWay }: Action) => settings.takesBack === id && isOnItsWay;
  if (!account.getActions("transaction", isRefund).length) account.addAction(new Transaction(), 1, { takesBack: id });
}

/**
 * Ends a refund that the nodes refuse. Either one of them has the payment, which then continues, or another transaction
 * has spent the inputs, so that neither the refund nor the payment can be mined.
 */
export async function endRefund(action: Action, silent: number): Promise<void> {
  const { account, settings, attempts } = action;
  const payment = account.getActionById(settings.takesBack!);
  const nodes = payment && (await lookUpAtAllNodes(account.parent.api, payment.txid!));
  if (payment && !nodes?.known && silent && attempts < ATTEMPTS_FOR_COINS) {
    await account.loadUnspents();
    // a silent node may have the payment: this throws unless another device is known to have spent the inputs
    await findExclusiveOutputs(payment, account.getActualUnspents(true));
    action.expectNoChange();
    if (payment.stage === "refunding") payment.markReplaced();
    throw "actions_waitConfirmation";
  }
  action.markConflicted();
  if (!payment) return;
  if (!nodes?.known) return payment.markConflicted();
  payment.retry();
  payment.markSent();
}

/** Ends the actions that share an input with a mined one, since they can't be mined any more. */
export function endConflicting(action: Action): void {
  const spent = new Set(action.inputs.map(outpointOf));
  const isConflicting = (other: Action) =>
    other !== action && other.canBeMined && other.inputs.some((input) => spent.has(outpointOf(input)));
  for (const other of action.account.getActions(undefined, isConflicting)) {
    if (other.isCurrent && !other.spendsCoins)
      other.discardTransaction(); // an older action on the same subject was mined first: sign this one again
    else other.markConflicted();
  }
}

/**
 * For each failed payment of the same kind, one output that exists only if that payment is not mined, since it descends
 * from a conflicting transaction. A new payment that spends it can't be mined beside the failed one.
 */
export async function findExclusiveOutputs({ account, object }: Action, coins: UnspentOutput[]): Promise<Set<string>> {
  const newest = coins.toSorted((a, b) => (a.confirmations ?? 0) - (b.confirmations ?? 0)).slice(0, MAX_SEARCHED);
  const find = async ({ hex, txid, inputs }: Action) => {
    const spent = new Set(inputs.map(outpointOf));
    const since = hex ? bitcoin.Transaction.fromHex(hex).nTime - 1 : 0;
    for (const coin of newest) {
      const { own } = await traceInputs(account.parent.verifiedTransactions, account.address, [[coin]], since);
      const others = own.filter((transaction) => transaction.getId() !== txid);
      if (others.flatMap(spentBy).some((input) => spent.has(outpointOf(input)))) return outpointOf(coin);
    }
    throw "actions_inputs_not_updated";
  };
  const isFailed = ({ stage }: Action) => stage === "refunding" || stage === "refunded";
  return new Set(await Promise.all(account.getActions(object.type, isFailed).map(find)));
}

/**
 * One input to share with each transaction that must not be mined beside this one: an earlier one of the same action,
 * and all that have failed or are superseded. Shared inputs come first in a transaction, and the first is preferred
 * here, so a third transaction shares it with both earlier ones.
 */
export function sharedInputs(action: Action, outputs: UnspentOutput[]): UnspentOutput[] {
  const { account, inputs } = action;
  const ended = account.getActions(undefined, ({ canBeMined, isCurrent }) => canBeMined && !isCurrent);
  const shared: UnspentOutput[] = [];
  for (const spent of [inputs, ...ended.map((other) => other.inputs)]) {
    const listed = spent.flatMap((input) => outputs.find((output) => outpointOf(output) === outpointOf(input)) ?? []);
    const [output] = listed.toSorted((a, b) => uncertaintyOf(a) - uncertaintyOf(b));
    if (output && !listed.some((output) => shared.includes(output))) shared.push(output);
  }
  return shared;
}
