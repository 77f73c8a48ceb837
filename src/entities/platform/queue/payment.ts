/** Chooses the inputs, outputs and fee of a transaction that pays more than a fee. Sums are in whole units. */
import type { Action } from "./action";
import { DUST, findCandidates, MAX_LIST_AGE, sourceAddresses } from "./candidates";
import { sumUnits, toCoins, toUnits, UNITS_PER_COIN } from "./coins";
import { outpointOf } from "./lookup";
import { ActionOptions, type Output } from "./options";
import { payloadOf } from "./payload";
import { byCertainty } from "./readiness";
import { sharedInputs, findExclusiveOutputs } from "./replacement";
import type { UnspentOutput } from "./unspents";

export interface PaymentPlan {
  inputs: UnspentOutput[];
  /** The receivers, then the change. */
  outputs: Output[];
  /** Coins: the sum of the inputs less that of the outputs. */
  fee: number;
}

const MAX_INPUTS = 300;
/** Coins per virtual byte. */
export const MAX_FEE_RATE = 0.000012495;
/** Coins. */
export const MAX_FEE = 0.0999;

/** With an agreed fee, in coins, the payment costs exactly that or fails. With `forceReload`, outputs are loaded first. */
export async function planPayment(action: Action, agreedFee = 0, forceReload = false): Promise<PaymentPlan> {
  const { account, options, settings } = action;
  const source = sourceAddresses(action);
  const fixedFee = agreedFee || (options.calculateFee?.(action) ? 0 : ActionOptions.pcTxFee);
  const rate = fixedFee ? 0 : Math.min(await account.parent.estimateFee(), MAX_FEE_RATE);
  if (settings.takesBack) {
    // a refund spends the same inputs as the payment, so that only one of them can be mined
    const { inputs } = account.getActionById(settings.takesBack)!;
    const fee = feeOf(sizeOf(inputs.length, 1, 0), rate);
    return { inputs, outputs: [{ address: source[0], amount: toCoins(sumUnits(inputs) - fee) }], fee: toCoins(fee) };
  }
  if (!options.isTransfer) await findCandidates(action, source, forceReload);
  else if (!(await account.updateUnspents(forceReload ? 0 : MAX_LIST_AGE))) throw "actions_inputs_not_updated";
  const exclusive = await findExclusiveOutputs(action, account.getActualUnspents(true, source));
  return account.chooseVerified(() => choosePlan(action, source, exclusive, rate, fixedFee));
}

/**
 * The payment spends the outputs in `exclusive`, which exist only if earlier failed payments are not mined: so the chain
 * can't have both.
 */
function choosePlan(
  action: Action,
  source: string[],
  exclusive: Set<string>,
  rate: number,
  fixedFee: number,
): PaymentPlan {
  const { account, options } = action;
  const usable = account.getActualUnspents(true, source);
  const payments = options.destination!(action, account);
  const burnt = options.burn ? toUnits(options.amount!(action)) : 0;
  const amount = sumUnits(payments) + burnt;
  const includesFee = options.feemode?.(action, account) === "include";
  const payloadBytes = payloadOf(action).reduce((sum, { length }) => sum + length + 1, 0);
  const feeFor = (inputCount: number) =>
    toUnits(fixedFee) || feeOf(sizeOf(inputCount, payments.length + 1, payloadBytes), rate);
  const neededFor = (inputCount: number) => (includesFee ? amount : amount + feeFor(inputCount));

  const exclusiveOutputs = usable.filter((output) => exclusive.has(outpointOf(output)));
  if (exclusiveOutputs.length < exclusive.size) throw "actions_inputs_not_updated";
  const required = [...new Set([...exclusiveOutputs, ...sharedInputs(action, usable)])];
  const others = usable.filter((output) => !required.includes(output)).toSorted(byCertainty);
  const inputs = selectInputs(required, others, neededFor);
  const inputSum = sumUnits(inputs);
  const needed = inputs.length ? neededFor(inputs.length) : amount;
  if (!inputs.length || inputSum < needed) throw shortage(action, source, needed, usable.length);

  const fee = feeFor(inputs.length);
  const share = includesFee ? Math.round(fee / payments.length) : 0;
  const paid = payments.map(({ address, amount }) => ({ address, amount: toCoins(toUnits(amount) - share) }));
  if (!paid.every((payment) => toUnits(payment.amount) > DUST)) throw "actions_amountTooSmall";
  const change = inputSum - sumUnits(paid) - burnt - fee;
  const outputs = change > DUST ? [...paid, { address: source[0], amount: toCoins(change) }] : paid;
  const cost = inputSum - sumUnits(outputs) - burnt; // includes a change that is too small for an output
  const limit = options.isTransfer && fixedFee ? toUnits(fixedFee) : toUnits(MAX_FEE) + DUST;
  if (!Number.isSafeInteger(cost) || cost < 1 || cost > limit) throw "actions_feeChanged";
  return { inputs, outputs, fee: toCoins(cost) };
}

/** The required outputs, and as many others as it takes to pay the sum, which grows with the fee for each input. */
function selectInputs(
  required: UnspentOutput[],
  others: UnspentOutput[],
  neededFor: (inputCount: number) => number,
): UnspentOutput[] {
  const inputs: UnspentOutput[] = [];
  let sum = 0;
  for (const output of [...required, ...others].slice(0, MAX_INPUTS)) {
    inputs.push(output);
    sum += toUnits(output.amount);
    if (sum >= neededFor(inputs.length) && inputs.length >= required.length) break;
  }
  return inputs;
}

/** Bytes, with signatures at their greatest length. */
const sizeOf = (inputs: number, outputs: number, payloadBytes: number) =>
  18 + 148 * inputs + 34 * outputs + (payloadBytes ? payloadBytes + 10 : 0);

const feeOf = (size: number, rate: number) => Math.min(Math.round(size * rate * UNITS_PER_COIN), toUnits(MAX_FEE));

function shortage({ account, options }: Action, source: string[], needed: number, usable: number): string {
  const code = `actions_totalAmountSmaller_amount${options.burn ? "" : "_fee"}`;
  if (toUnits(account.actualBalance(source).total) < needed) return code;
  return usable > MAX_INPUTS ? "actions_tooManyInputs" : `${code}_wait`;
}
