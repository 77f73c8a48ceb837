/** Turns a record into a signed transaction: chooses the outputs to spend, pays, returns the change, signs. */
import { hexToBytes, utf8ToBytes } from "@noble/hashes/utils.js";
import { bitcoin, type Transaction } from "../chain/index.ts";
import { rand } from "../lib/random.ts";
import type { Action } from "./action.ts";
import { sumUnits, toCoins, toUnits } from "./coins.ts";
import { ActionOptions, type Payment } from "./options.ts";
import { HIGHEST_FEE, HIGHEST_FEE_RATE, planPayment } from "./payment.ts";
import { doubtOf } from "./readiness.ts";
import { claimedOutputs } from "./replacement.ts";
import type { UnspentOutput } from "./unspents.ts";

/** How a node is given a transaction. */
interface NodeCall {
  method: "sendrawtransaction" | "sendrawtransactionwithmessage";
  parameters: unknown[];
}

export interface Assembled extends NodeCall {
  tx: Transaction;
  /** Coins; absent when no fee was given. */
  calculatedFee?: number;
  inputs: UnspentOutput[];
  /** Without the payload. */
  outputs: Payment[];
}

const FEE = toUnits(ActionOptions.pcTxFee);
const DUST = toUnits(ActionOptions.dustValue);
const SMALL_AMOUNT = 10;
const LEAST_SPLIT = toUnits(0.001);
const LARGE_CHANGE = toUnits(0.5);
const DELAYED_SEQUENCE = 0xfffffffe;
/** A page that signs for longer stops to breathe. */
const SIGNING_MS = 20;

/** With `isRetry`, the account's outputs are loaded afresh. Fees are in coins. */
export async function assemble(action: Action, isRetry = false, fee?: number): Promise<Assembled> {
  const { account, options } = action;
  if (options.isPayment) return assemblePayment(action, isRetry, fee);
  const isEstimated = Boolean(options.calculateFee?.(action));
  const feeUnits = fee ? toUnits(fee) : isEstimated ? 0 : FEE;
  const source = sourceAddresses(action);
  await findCandidates(action, source, isRetry);

  const amount = toUnits(options.amount?.(action) ?? 0);
  const includesFee = options.feemode?.(action, account) === "include";
  const needed = options.burn || includesFee ? amount : amount + feeUnits;
  const choose = () => {
    const usable = usableOutputs(action, source);
    // after a refusal one node alone may list what is spent
    const isSure = ({ witness }: UnspentOutput) => !isRetry || action.spendsCoins || !witness || witness === "found";
    const claimed = claimedOutputs(action, usable).filter(isSure);
    const surest = [0, 1, 2].map((doubt) => usable.filter((output) => doubtOf(output) <= doubt));
    const enough = surest.find((outputs) => sumUnits(outputs) > needed) ?? usable;
    const surer = surest[surest.indexOf(enough) - 1] ?? [];
    const inputs = getBestInputs(enough, toCoins(needed), [...new Set([...claimed, ...surer])]);
    const total = sumUnits(inputs);
    const shortage = findShortage(action, source, needed, total, feeUnits);
    if (shortage) throw shortage;
    return { inputs, outputs: payOut(action, source[0], usable.length, total - feeUnits, feeUnits, includesFee) };
  };
  const chosen = await account.choose(choose).catch((shortage: unknown) => {
    if (isRetry) throw shortage;
  });
  if (!chosen) return assemble(action, true, fee);

  const { inputs, outputs } = chosen;
  const tx = await buildTransaction(action, inputs, outputs, payloadOf(action), action.delayedUntil);

  if (isEstimated && !fee) {
    const rate = Math.min(await account.parent.estimateFee(), HIGHEST_FEE_RATE);
    return assemble(action, false, Math.min(tx.virtualSize() * rate, HIGHEST_FEE));
  }
  return { tx, calculatedFee: fee, inputs, outputs, ...nodeCall(action, tx.toHex()) };
}

async function assemblePayment(action: Action, isFinal: boolean, agreedFee?: number): Promise<Assembled> {
  const { inputs, outputs, fee: calculatedFee } = await planPayment(action, agreedFee, isFinal);
  const tx = await buildTransaction(action, inputs, outputs, payloadOf(action));
  return { tx, calculatedFee, inputs, outputs, ...nodeCall(action, tx.toHex()) };
}

/** The first of them gets the change. */
function sourceAddresses(action: Action): string[] {
  const source = action.options.addresses?.(action, action.account) ?? [];
  return source.length ? source : [action.account.address];
}

/** The outputs on the kind's own source addresses. */
export function filterUnspents(action: Action, outputs: UnspentOutput[]): UnspentOutput[] {
  const { account, options } = action;
  const source = options.addresses?.(action, account) ?? [account.address];
  return outputs.filter(({ address }) => source.includes(address));
}

/** A newcomer's profile must not wait for the confirmation of the coins that it was given. */
const usableOutputs = ({ account, object }: Action, source: string[]): UnspentOutput[] =>
  account.getActualUnspents(object.type === "userInfo" ? "withUnconfirmed" : true, source);

/** Sees to it that there are some, or tells why not. */
async function findCandidates(action: Action, source: string[], isRetry: boolean): Promise<void> {
  const { account } = action;
  const areThere = () => usableOutputs(action, source).length > 0;
  if (areThere() && !isRetry) return;
  await account.updateUnspents(isRetry ? 0 : 60);
  if (areThere() || ((await account.hearing.wait()) && areThere())) return;
  const owned = filterUnspents(action, account.unspents.value);
  if (!owned.length && !account.unspents.willChange && account.actualBalance().total <= 0)
    throw account.unspents.updated ? "actions_noinputs" : "actions_inputs_not_updated";
  throw "actions_noinputs_wait";
}

/** Names what is missing. "_wait": the account has enough, but not to spend now. */
function findShortage(action: Action, source: string[], needed: number, total: number, fee: number) {
  if (needed && total < needed) {
    const code = action.options.burn ? "actions_totalAmountSmaller_amount" : "actions_totalAmountSmaller_amount_fee";
    return toUnits(action.account.actualBalance(source).total) < needed ? code : `${code}_wait`;
  }
  return total - fee <= 0 ? "actions_totalAmountZero" : undefined;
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

/** `net` is what the inputs hold beyond the fee, in units. */
function payOut(
  action: Action,
  changeAddress: string,
  usable: number,
  net: number,
  fee: number,
  includesFee: boolean,
): Payment[] {
  const { account, options } = action;
  const payments = options.destination
    ? options.destination(action, account).map(({ address, amount }) => ({ address, units: toUnits(amount) }))
    : splitChange(action, usable, net).map((units) => ({ address: changeAddress, units }));
  if (includesFee) {
    const share = Math.round(fee / payments.length);
    for (const payment of payments) payment.units -= share;
  }
  const paid = payments.reduce((sum, { units }) => sum + units, 0);
  const burnt = options.burn ? toUnits(options.amount?.(action) ?? 0) : 0;
  const rest = net - paid - burnt;
  if (rest > 1) payments.push({ address: changeAddress, units: rest });
  return payments.map(({ address, units }) => ({ address, amount: toCoins(units) }));
}

/** Several small outputs let an account act several times before its change is confirmed. */
function splitChange({ account }: Action, usable: number, net: number): number[] {
  if (usable >= ActionOptions.optimizeUnspentsMin || net <= LEAST_SPLIT) return [net];
  const isLarge = net > LARGE_CHANGE && !account.wasdvii;
  if (isLarge) account.wasdvii = true;
  const parts = isLarge ? 10 : 2;
  const part = Math.round(net / parts);
  return [...Array(parts - 1).fill(part), net - part * (parts - 1)];
}

function payloadOf(action: Action): Uint8Array[] {
  const { account, object: record, options } = action;
  if (!record.serialize) {
    const text = options.opreturn?.(action, account);
    return text ? [utf8ToBytes(text)] : [];
  }
  const pushes = [utf8ToBytes(record.typeop?.() ?? record.type), bitcoin.crypto.hash256(record.serialize())];
  return record.opreturn ? [...pushes, utf8ToBytes(record.opreturn())] : pushes;
}

/** A record travels beside its transaction. */
export function nodeCall({ object: record, options }: Action, hex: string): NodeCall {
  const exported = options.donotexport ? [] : [record.export()];
  if (!record.serialize) return { method: "sendrawtransaction", parameters: [hex, ...exported] };
  const kind = record.optstype?.() || (record.typeop?.() ?? record.type);
  return { method: "sendrawtransactionwithmessage", parameters: [hex, ...exported, kind] };
}

export async function buildTransaction(
  { account }: Action,
  inputs: UnspentOutput[],
  outputs: Payment[],
  pushes: Uint8Array[],
  delayedUntil = 0,
): Promise<Transaction> {
  const { payments, TransactionBuilder } = bitcoin;
  const ahead = account.parent.app.platform.timeDifference ?? 0;
  const builder = new TransactionBuilder();
  if (delayedUntil) {
    builder.setLockTime(delayedUntil + ahead);
    builder.setNTime(delayedUntil);
  }
  builder.addNTime(ahead);
  for (const { txid, vout, scriptPubKey } of inputs)
    builder.addInput(txid, vout, delayedUntil ? DELAYED_SEQUENCE : null, hexToBytes(scriptPubKey));
  if (pushes.length) builder.addOutput(payments.embed({ data: pushes }).output!, 0);
  for (const { address, amount } of outputs) builder.addOutput(address, toUnits(amount));
  let since = Date.now();
  for (const [index, input] of inputs.entries()) {
    account.signInput(builder, input, index);
    if (Date.now() - since < SIGNING_MS) continue;
    await new Promise((resolve) => setTimeout(resolve));
    since = Date.now();
  }
  return builder.build();
}
