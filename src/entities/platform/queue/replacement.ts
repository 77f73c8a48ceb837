/**
 * Whatever is signed may arrive, since some node may have kept it. Only another transaction that spends one of its outputs stops it:
 * the chain has one of the two then, never both. So a newer change spends an output of the older one, and coins that were refused or
 * called off are sent back to their owner.
 */
import { askEach } from "../node/witnesses.ts";
import { Transaction } from "../records/index.ts";
import type { Action } from "./action.ts";
import { sourceAddresses, usableOutputs } from "./candidates.ts";
import { keyOf, lookUpWide } from "./lookup.ts";
import { spentBy } from "./provenOutputs.ts";
import { doubtOf } from "./readiness.ts";
import type { UnspentOutput } from "./unspents.ts";

const MOST_PROVED = 50;

/** Whether it spends what is left over of another that is on its way itself. */
export const needsOther = ({ account, inputs }: Action): boolean =>
  account.getActions(undefined, ({ givesWay, txid }) => !givesWay && inputs!.some((input) => input.txid === txid))
    .length > 0;

/** Whether the account has signed another transaction with one of its outputs, on another device: that proves itself. */
export async function isSpentElsewhere({ account, inputs, txid }: Action): Promise<boolean> {
  const { provenOutputs } = account.parent;
  const listed = (await account.updateUnspents(0)) ?? [];
  const others = new Set(listed.slice(0, MOST_PROVED).map((output) => output.txid));
  others.delete(txid!);
  const keys = new Set(inputs!.map(keyOf));
  const spendsOne = async (other: string) =>
    spentBy(await provenOutputs.transaction(other)).some((spent) => keys.has(keyOf(spent))) &&
    provenOutputs.isSignedBy(other, account.address);
  const answers = await Promise.all([...others].map((other) => spendsOne(other).catch(() => false)));
  return answers.includes(true);
}

/**
 * One node could make up coins, and take what is built on them. Where another knows neither, this gives an output that the other one lists.
 * An action gets one such chance: should the other one lie, the first transaction arrives.
 */
export async function findOtherOutput(action: Action, holders: string[]): Promise<UnspentOutput | undefined> {
  const { account, inputs, settings, isPending, spendsCoins } = action;
  const { api } = account.parent;
  if (!isPending || spendsCoins || settings.hasOtherCoins || needsOther(action)) return undefined;
  const doubtful = inputs!.filter(({ witness }) => witness !== "found");
  const made = await Promise.all(doubtful.map(({ txid }) => lookUpWide(api, txid, account.address)));
  delete settings.hasOtherCoins; // the other node may have been late
  if (!made.some((nodes) => nodes.unknown && nodes.holders.every((proxy) => holders.includes(proxy)))) return undefined;
  if (settings.isOutdated) return void end(action);

  await account.updateUnspents(0);
  await account.hearing;
  const source = sourceAddresses(action);
  const lists = await askEach<UnspentOutput[]>(api, "txunspent", [source, 1, 9_999_999]);
  const listed = lists.flatMap(({ proxy, answer }) =>
    holders.includes(proxy) || !Array.isArray(answer) ? [] : answer.map(keyOf),
  );
  // who lists a part of what it denies lies
  if (doubtful.some(({ txid }) => listed.some((key) => key.startsWith(txid)))) return undefined;
  const other = usableOutputs(action, source).find((output) => listed.includes(keyOf(output)));
  settings.hasOtherCoins = Boolean(other);
  return other;
}

/** Sends the coins back, unless that is on its way. Until the chain has either of the two, nobody can tell which. */
export function takeBack({ account, id }: Action): void {
  const isReturn = ({ settings, isOnItsWay }: Action) => settings.takesBack === id && isOnItsWay;
  if (!account.getActions("transaction", isReturn).length) account.addAction(new Transaction(), 1, { takesBack: id });
}

/** All nodes refuse what should take coins back: they have the payment, which goes on then, or what it needs is gone. */
export async function endReturn(action: Action): Promise<void> {
  const { account, settings } = action;
  const payment = account.getActionById(settings.takesBack!);
  const nodes = payment && (await lookUpWide(account.parent.api, payment.txid!));
  end(action);
  if (!payment) return;
  if (!nodes?.known) return end(payment);
  payment.rejected = null;
  payment.markSent();
}

/** The chain has taken this one, so others with an output of it can't come any more. */
export function endReplaced(action: Action): void {
  const spent = new Set(action.inputs?.map(keyOf));
  const isReplaced = (other: Action) =>
    other !== action && other.mayArrive && other.inputs!.some((input) => spent.has(keyOf(input)));
  for (const other of action.account.getActions(undefined, isReplaced)) {
    const isWanted = other.isPending && !other.spendsCoins && !other.settings.isOutdated;
    if (isWanted)
      other.forgetSend(); // an older change has come first: this one is signed anew
    else end(other);
  }
}

function end(action: Action): void {
  action.inputs = [];
  action.reject("actions_rejectedFromNodes_ignore");
  action.announce();
}

/**
 * One output for each transaction that must not arrive beside this one. What an earlier transaction of this action has claimed comes
 * first in its inputs, and is claimed again.
 */
export function claimedOutputs(action: Action, outputs: UnspentOutput[]): UnspentOutput[] {
  const { account, inputs, settings } = action;
  const older = account.getActions(undefined, ({ mayArrive, givesWay }) => mayArrive && givesWay);
  const claimed: UnspentOutput[] = [];
  for (const spent of [inputs, ...older.map((other) => other.inputs)]) {
    const listed = (spent ?? []).flatMap((input) => outputs.find((output) => keyOf(output) === keyOf(input)) ?? []);
    const [surest] = listed.toSorted((a, b) => doubtOf(a) - doubtOf(b));
    const isMadeUp = settings.hasOtherCoins && spent !== inputs && surest?.witness === "missing";
    if (surest && !isMadeUp && !listed.some((output) => claimed.includes(output))) claimed.push(surest);
  }
  return claimed;
}
