/**
 * Signs an action's transaction and hands it to the nodes. What is signed stays: it is stored, and handed to all of them again and again
 * until it has arrived or another has taken its place. The same wish is signed anew only when the outputs of the first transaction are gone.
 */
import { withTimeout } from "../../../shared/lib/timeout.ts";
import { bitcoin, type Transaction } from "../chain/index.ts";
import type { Action } from "./action.ts";
import { assemble } from "./assembly.ts";
import { codeOf, IS_THERE, isLostAnswer, MAY_BE_SPENT, type Code } from "./failures.ts";
import { fateOf } from "./fate.ts";
import { lookUpWide } from "./lookup.ts";
import { nodeCall } from "./payload.ts";
import { endReturn, findOtherOutput, isSpentElsewhere, needsOther } from "./replacement.ts";
import { findSignedSince } from "./signedSince.ts";
import { ASK_EVERY, HOUR, inFuture, isAhead, isWithin, MINUTE, SECOND } from "./times.ts";

const PAY_WITHIN = MINUTE;
const SPEND_WITHIN = 12 * HOUR;
const GIVE_UP_AFTER = 20 * MINUTE;
/** Whoever takes it later is found out when it is asked again. */
const PATIENCE_MS = 10 * SECOND;
const UNEXPLAINED: Code[] = [...MAY_BE_SPENT, 26];

/** A payment is signed at once or never. Should no node take it then, nobody is surprised by it hours later. */
export function isTooLate({ isPayment, spendsCoins, settings, added, until, hex }: Action): boolean {
  if (!spendsCoins || settings.takesBack) return Boolean(until && !isAhead(until));
  const payWithin = hex ? GIVE_UP_AFTER : PAY_WITHIN;
  return !isWithin(added, isPayment ? payWithin : SPEND_WITHIN);
}

export async function send(action: Action, isRetry = false): Promise<void> {
  const { account, options, settings, spendsCoins } = action;
  if (action.txid && (await isOvertaken(action))) settings.isOutdated = true;
  if (!action.txid) await account.inTurn(() => sign(action, isRetry || spendsCoins));
  const { txid, transaction } = action;
  const heard = await hear(action);
  if (action.completed) return; // its change was listed meanwhile
  if (action.txid !== txid) return send(action); // an older change has come first: this one is signed anew
  if (!heard) return action.markSent();

  const { other, failure, refusal } = heard;
  if (other) {
    action.forgetSend();
    action.inputs = [other];
    return send(action, isRetry);
  }
  if (heard.known + heard.unknown) action.attempts++;
  action.checkConfirmationUntil = inFuture(ASK_EVERY);
  const { attempts } = action;
  const isReturn = Boolean(settings.takesBack);
  const fate = fateOf(heard, { refusal, attempts, spendsCoins, isReturn });
  if (fate === "arrived") return action.setCompleted();
  if (fate === "open") {
    if (heard.known && !transaction) return action.markSent();
    action.save();
    throw "actions_waitConfirmation";
  }
  if (fate === "spent" && !isRetry) {
    action.forgetSend();
    return send(action, true);
  }
  if (isReturn) return endReturn(action);
  if (refusal === options.doneCode) {
    action.forgetSend();
    action.inputs = [];
    return action.setCompleted();
  }
  if (UNEXPLAINED.includes(refusal!))
    action.logerror({ ...nodeCall(action, action.hex!), error: action.packError(failure) });
  action.reject(refusal!);
  action.announce();
  throw refusal;
}

/** Offers it to the nodes, and asks them for it. Nothing when one has just taken it. */
async function hear(action: Action) {
  const { account, options, spendsCoins, transaction, txid } = action;
  const { isTaken, failure, open } = await offer(action);
  if (isTaken && !transaction) return undefined;
  const nodes = await lookUpWide(account.parent.api, txid!, account.address);
  const refusal = failure === undefined ? undefined : codeOf(failure);
  let { silent } = nodes;
  if (!nodes.known) {
    silent = Math.max(silent, open + Number(needsOther(action)));
    const needsUser = options.attentionIfReJectCodes?.includes(refusal as number);
    const isSpent = !spendsCoins && MAY_BE_SPENT.includes(refusal!);
    if (needsUser || (silent && isSpent && (await isSpentElsewhere(action)))) silent = 0;
  }
  const other = nodes.known && nodes.unknown ? await findOtherOutput(action, nodes.holders) : undefined;
  // until its change is listed, its coins stay reserved
  const confirmed = nodes.confirmed && (await account.loadUnspents()) ? nodes.confirmed : 0;
  return { ...nodes, silent, confirmed, failure, refusal, other };
}

/** Whether another device has published the profile since this one was signed: handed over again, it would undo that. */
async function isOvertaken({ account, object, hex, settings }: Action): Promise<boolean> {
  if (object.type !== "userInfo" || !hex || settings.isOutdated) return false;
  const { api, provenOutputs } = account.parent;
  const { nTime } = bitcoin.Transaction.fromHex(hex);
  const isProfile = async (_txid: string, { outs }: Transaction) =>
    outs.some(({ script }) => new TextDecoder().decode(script).includes(object.type)) || undefined;
  return Boolean(await findSignedSince(api, provenOutputs, account.address, nTime, isProfile));
}

/** Why it is not handed over any more. */
function endOf(action: Action): Code | undefined {
  const { settings, spendsCoins, transaction } = action;
  if (settings.isOutdated) return "actions_collision";
  const isPaying = spendsCoins && !settings.takesBack && !transaction;
  if (isPaying && isTooLate(action)) return "actions_rejectedFromNodes_ignore";
  return action.hex ? undefined : -25; // earlier versions have not kept what they signed
}

/** Gives it to all nodes at once: one could refuse it, keep it to itself, or never answer. `open`: how many have not refused it. */
async function offer(action: Action): Promise<{ isTaken?: boolean; failure?: unknown; open: number }> {
  const { account, txid } = action;
  const end = endOf(action);
  if (end || action.rejected) return { failure: end, open: 0 };
  const { method, parameters } = nodeCall(action, action.hex!);
  const { api } = account.parent;
  const refusals: unknown[] = [];
  const asked = api.get.proxies().map(async ({ id }) => {
    try {
      if ((await api.rpc(method, parameters, { proxy: id, once: true })) === txid) return;
    } catch (failure) {
      const code = codeOf(failure);
      if (code === IS_THERE) return;
      if (!isLostAnswer(code)) refusals.push(failure);
    }
    throw "actions_noAnswer";
  });
  const isTaken = await withTimeout(Promise.any(asked), PATIENCE_MS, method).then(
    () => true,
    () => false,
  );
  return { isTaken, failure: refusals[0], open: asked.length - refusals.length };
}

/** Stored before a node gets it: after a reload it is handed over again, never built anew beside this one. */
async function sign(action: Action, isFinal: boolean): Promise<void> {
  const { account, object, isPayment, spendsCoins, settings } = action;
  const isUndecided = () => account.getActions(object.type, (other) => other.isUndecided).length > 0;
  if (spendsCoins && !settings.takesBack && isUndecided()) throw "actions_inputs_not_updated";
  const { tx, inputs, outputs } = await assemble(action, isFinal, settings.calculateFee);
  if (action.rejected) throw action.rejected; // called off meanwhile
  if (isPayment && isTooLate(action)) throw "actions_rejectedByTime"; // the device may have slept
  // once it is spent, honest nodes don't list it any more: what two had found stays true
  const spent = inputs.map((input) => (input.witness === "found" ? { ...input } : input));
  Object.assign(action, { ttxid: tx.getId(), hex: tx.toHex(), inputs: spent, outputs });
  action.setUpdated();
  account.trigger(action);
  if (!settings.takesBack && !account.parent.hasStored(action.ttxid!)) {
    action.forgetSend();
    throw "actions_notStored";
  }
}
