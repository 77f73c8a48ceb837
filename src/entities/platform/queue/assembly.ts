/** Turns a record into a signed transaction: chooses the inputs, adds payments and change, signs. */
import { hexToBytes } from "@noble/hashes/utils.js";
import { bitcoin, type Transaction } from "#entities/platform/chain/index";
import type { Action } from "./action";
import { findCandidates, getBestInputs, sourceAddresses, usableOutputs } from "./candidates";
import { sumUnits, toCoins, toUnits } from "./coins";
import { ActionOptions, type Output } from "./options";
import { nodeCall, payloadOf, type NodeCall } from "./payload";
import { planPayment, type PaymentPlan } from "./payment";
import { uncertaintyOf } from "./readiness";
import { sharedInputs } from "./replacement";
import type { UnspentOutput } from "./unspents";

export interface Assembled extends NodeCall {
  tx: Transaction;
  /** Coins. */
  calculatedFee: number;
  inputs: UnspentOutput[];
  /** Without the OP_RETURN output. */
  outputs: Output[];
}

const MIN_SPLIT = toUnits(0.001);
const LARGE_CHANGE = toUnits(0.5);
const DELAYED_SEQUENCE = 0xfffffffe;
/** After signing for this long, the page gets time to respond. */
const SIGNING_SLICE_MS = 20;

/** With `forceReload`, the account's outputs are loaded first, however recent the known list is. Fees are in coins. */
export async function assemble(action: Action, forceReload = false, fee?: number): Promise<Assembled> {
  const plan = action.spendsCoins ? planPayment : planRecord;
  const { inputs, outputs, fee: calculatedFee } = await plan(action, fee, forceReload);
  const tx = await buildTransaction(action, inputs, outputs, payloadOf(action), action.delayedUntil);
  return { tx, calculatedFee, inputs, outputs, ...nodeCall(action, tx.toHex()) };
}

/** For a record that pays only a fee. */
async function planRecord(action: Action, givenFee = 0, forceReload = false): Promise<PaymentPlan> {
  const { account, options } = action;
  const fee = givenFee || ActionOptions.pcTxFee;
  const source = sourceAddresses(action);
  await findCandidates(action, source, forceReload);
  // a node that has a superseded transaction no longer lists its inputs, though this one can share them
  const isSuperseded = ({ settings, canBeMined, stage }: Action) =>
    canBeMined && stage !== "refunded" && Boolean(settings.isOutdated);
  const hidden = forceReload ? [] : account.getActions(undefined, isSuperseded).flatMap(({ inputs }) => inputs);
  const choose = () => {
    const usable = usableOutputs(action, source);
    // after a refusal, an output that one node alone lists is probably spent
    const isCertain = ({ witness }: UnspentOutput) => !forceReload || !witness || witness === "found";
    const certain = usable.filter(isCertain);
    const minUncertainty = Math.min(...(certain.length ? certain : usable).map(uncertaintyOf));
    const candidates = usable.filter((output) => uncertaintyOf(output) === minUncertainty);
    const inputs = getBestInputs(candidates, fee, sharedInputs(action, [...usable, ...hidden]).filter(isCertain));
    const change = sumUnits(inputs) - toUnits(fee);
    if (change <= 0) throw "actions_totalAmountZero";
    const parts = options.destination ? [change] : splitChange(action, usable.length, change);
    return { inputs, outputs: parts.map((units) => ({ address: source[0], amount: toCoins(units) })), fee };
  };
  return account.chooseVerified(choose).catch((shortage: unknown) => {
    if (forceReload) throw shortage;
    return planRecord(action, fee, true);
  });
}

/** Several change outputs let the account send several transactions while their own change awaits confirmations. */
function splitChange({ account }: Action, usableCount: number, change: number): number[] {
  if (usableCount >= ActionOptions.optimizeUnspentsMin || change <= MIN_SPLIT) return [change];
  const isLarge = change > LARGE_CHANGE && !account.wasdvii;
  if (isLarge) account.wasdvii = true;
  const parts = isLarge ? 10 : 2;
  const part = Math.round(change / parts);
  return [...Array(parts - 1).fill(part), change - part * (parts - 1)];
}

export async function buildTransaction(
  { account }: Action,
  inputs: UnspentOutput[],
  outputs: Output[],
  pushes: Uint8Array[],
  delayedUntil = 0,
): Promise<Transaction> {
  const { payments, TransactionBuilder } = bitcoin;
  const clockOffset = account.parent.app.platform.timeDifference ?? 0;
  const builder = new TransactionBuilder();
  if (delayedUntil) {
    builder.setLockTime(delayedUntil + clockOffset);
    builder.setNTime(delayedUntil);
  }
  builder.addNTime(clockOffset);
  for (const { txid, vout, scriptPubKey } of inputs)
    builder.addInput(txid, vout, delayedUntil ? DELAYED_SEQUENCE : null, hexToBytes(scriptPubKey));
  if (pushes.length) builder.addOutput(payments.embed({ data: pushes }).output!, 0);
  for (const { address, amount } of outputs) builder.addOutput(address, toUnits(amount));
  let since = Date.now();
  for (const [index, input] of inputs.entries()) {
    account.signInput(builder, input, index);
    if (Date.now() - since < SIGNING_SLICE_MS) continue;
    await new Promise((resolve) => setTimeout(resolve));
    since = Date.now();
  }
  return builder.build();
}
