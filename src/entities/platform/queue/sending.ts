/** Builds an action's transaction and hands it to the nodes. */
import type { Action } from "./action.ts";
import { assemble, nodeCall } from "./assembly.ts";
import { codeOf, type Code } from "./failures.ts";
import { handOver } from "./handOver.ts";
import { afterFailure, findGivenUp, isLostAnswer, MAY_BE_SPENT } from "./lostAnswers.ts";
import { HOUR, isAhead, isWithin, MINUTE } from "./times.ts";

const PAY_WITHIN = MINUTE;
const SPEND_WITHIN = 12 * HOUR;
const UNEXPLAINED: Code[] = [...MAY_BE_SPENT, 26];

export function isTooLate({ options, spendsCoins, added, until }: Action): boolean {
  if (spendsCoins) return !isWithin(added, options.isPayment ? PAY_WITHIN : SPEND_WITHIN);
  return Boolean(until && !isAhead(until));
}

export async function send(action: Action, isRetry = false, fee?: number): Promise<void> {
  const { account, options, spendsCoins } = action;
  const { api } = account.parent;
  const { method, parameters, delayedUntil } = await account.inTurn(() => prepare(action, isRetry, fee));
  const txid = action.ttxid!;

  try {
    const isForAll = spendsCoins || options.sendAgain;
    const answer: unknown = await (isForAll
      ? handOver(api, method, parameters, { txid, spendsCoins })
      : api.rpc(method, parameters));
    return action.markSent(typeof answer === "string" ? answer : txid, delayedUntil);
  } catch (failure) {
    const code = codeOf(failure);
    const isLost = isLostAnswer(code);
    const outcome = await afterFailure(action, txid, code);
    if (outcome === "arrived") {
      if (spendsCoins) void api.rpcwide(method, parameters); // the node that says so could keep it to itself
      return action.markSent(txid, delayedUntil);
    }
    if (outcome === "open") {
      action.sending = new Date(); // it may still be on its way: later passes look it up
      action.save();
      throw code;
    }
    if (!spendsCoins) action.forgetSend();
    if (!isLost && !isRetry && MAY_BE_SPENT.includes(code)) {
      action.save(); // built once more, with fresh outputs
      return send(action, true, fee);
    }
    if (UNEXPLAINED.includes(code)) action.logerror({ method, parameters, error: action.packError(failure) });
    if (!isLost) action.reject(code);
    action.announce();
    throw code;
  }
}

/** Stored before the call: after a reload the transaction is looked up, never built anew beside this one. */
async function prepare(action: Action, isRetry: boolean, fee?: number) {
  const { account, options, spendsCoins, hex } = action;
  if (hex) {
    action.sending = new Date();
    action.announce();
    return { ...nodeCall(action, hex), delayedUntil: 0 };
  }
  const assembled = await assemble(action, isRetry, fee);
  const { tx, inputs, outputs } = assembled;
  if (spendsCoins) await findGivenUp(action, inputs);
  if (action.rejected) throw action.rejected; // called off meanwhile
  if (options.isPayment && isTooLate(action)) throw "actions_rejectedByTime"; // the device may have slept
  Object.assign(action, { sending: new Date(), ttxid: tx.getId(), inputs, outputs });
  if (spendsCoins && !options.isPayment) action.hex = tx.toHex();
  action.announce();
  if (spendsCoins && !account.parent.hasStored(action.ttxid!)) {
    action.forgetSend();
    throw "actions_notStored";
  }
  return assembled;
}
