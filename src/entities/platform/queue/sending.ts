/**
 * Signs an action's transaction and hands it to the nodes. What is signed stays: it is stored, and handed over until it has arrived
 * or can't any more. The same wish is signed anew only when the coins of the first transaction are gone.
 */
import type { Action } from "./action.ts";
import { assemble, nodeCall } from "./assembly.ts";
import { codeOf, type Code } from "./failures.ts";
import { handOver } from "./handOver.ts";
import { findGivenUp, GIVE_UP_AFTER, isLostAnswer, MAY_BE_SPENT } from "./lostAnswers.ts";
import { lookUpWide } from "./lookup.ts";
import { HOUR, isAhead, isWithin, MINUTE, SECOND } from "./times.ts";

const PAY_WITHIN = MINUTE;
const SPEND_WITHIN = 12 * HOUR;
const LOOK_AGAIN_MS = 10 * SECOND;
const UNEXPLAINED: Code[] = [...MAY_BE_SPENT, 26];

/** A payment is signed at once or never. Should no node take it then, nobody is surprised by it hours later. */
export function isTooLate({ options, spendsCoins, added, until, hex }: Action): boolean {
  if (!spendsCoins) return Boolean(until && !isAhead(until));
  const payWithin = hex ? GIVE_UP_AFTER : PAY_WITHIN;
  return !isWithin(added, options.isPayment ? payWithin : SPEND_WITHIN);
}

export async function send(action: Action, isRetry = false): Promise<void> {
  const { account, options, spendsCoins, settings } = action;
  const { api } = account.parent;
  const isNew = !action.hex;
  if (isNew) await account.inTurn(() => sign(action, isRetry || spendsCoins));
  else action.sending = new Date();
  action.save();
  const txid = action.txid!;
  const { method, parameters } = nodeCall(action, action.hex!);

  try {
    await handOver(api, method, parameters, { txid, spendsCoins });
    return action.markSent();
  } catch (failure) {
    const code = codeOf(failure);
    const isLost = isLostAnswer(code);
    if (isLost) await new Promise((resolve) => setTimeout(resolve, LOOK_AGAIN_MS));
    const { known, unknown, silent } = await lookUpWide(api, txid);
    if (known) return action.markSent();
    // a node had it once: it may only be busy
    if (isLost || (spendsCoins && (silent || isWithin(action.sent, GIVE_UP_AFTER)))) {
      action.sending = unknown ? undefined : new Date();
      action.save();
      throw code;
    }
    if (!spendsCoins && !isRetry && !settings.isOutdated && MAY_BE_SPENT.includes(code)) {
      action.refused = action.inputs;
      action.forgetSend();
      return send(action, true);
    }
    if (UNEXPLAINED.includes(code)) action.logerror({ method, parameters, error: action.packError(failure) });
    delete action.sending;
    // who pays was told of a refusal only where it came at once
    const end = options.isPayment && !isNew ? "actions_rejectedFromNodes_ignore" : code;
    action.reject(settings.isOutdated ? "actions_collision" : end);
    action.announce();
    throw code;
  }
}

/** Stored before a node gets it: after a reload it is handed over again, never built anew beside this one. */
async function sign(action: Action, isFinal: boolean): Promise<void> {
  const { account, options, spendsCoins, settings } = action;
  const { tx, inputs, outputs } = await assemble(action, isFinal, settings.calculateFee);
  if (spendsCoins) await findGivenUp(action, inputs);
  if (action.rejected) throw action.rejected; // called off meanwhile
  if (options.isPayment && isTooLate(action)) throw "actions_rejectedByTime"; // the device may have slept
  Object.assign(action, { sending: new Date(), ttxid: tx.getId(), hex: tx.toHex(), inputs, outputs });
  action.announce();
  if (spendsCoins && !account.parent.hasStored(action.ttxid!)) {
    action.forgetSend();
    throw "actions_notStored";
  }
}
