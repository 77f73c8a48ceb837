/**
 * Signs an action's transaction and hands it to the nodes. What is signed stays: it is stored, and handed to all of them again and again
 * until it has arrived or another has taken its place. The same wish is signed anew only when the outputs of the first transaction are gone.
 */
import { withTimeout } from "../../../shared/lib/timeout.ts";
import { bitcoin } from "../chain/index.ts";
import type { Action } from "./action.ts";
import { assemble } from "./assembly.ts";
import { codeOf, IS_THERE, isLostAnswer, MAY_BE_SPENT, type Code } from "./failures.ts";
import { fateOf } from "./fate.ts";
import { lookUpWide } from "./lookup.ts";
import { nodeCall } from "./payload.ts";
import { historySince } from "./ownHistory.ts";
import { isOfKind } from "./provenOutputs.ts";
import { endReturn, needsOther } from "./replacement.ts";
import { HOUR, isAhead, isWithin, MINUTE, SECOND } from "./times.ts";

const PAY_WITHIN = MINUTE;
const SPEND_WITHIN = 12 * HOUR;
const GIVE_UP_AFTER = 20 * MINUTE;
/** Whoever takes it later is found out when it is asked again. */
const PATIENCE_MS = 3 * SECOND;
const COINS_PATIENCE_MS = 10 * SECOND;
/** With who was silent a moment ago. */
const SHORT_PATIENCE_MS = SECOND / 2;
const UNEXPLAINED: Code[] = [...MAY_BE_SPENT, 26];

/** A payment is signed at once or never. Should no node take it then, nobody is surprised by it hours later. */
export function isTooLate({ isPayment, isRefundable, added, until, hex }: Action): boolean {
  if (!isRefundable) return Boolean(until && !isAhead(until));
  const payWithin = hex ? GIVE_UP_AFTER : PAY_WITHIN;
  return !isWithin(added, isPayment ? payWithin : SPEND_WITHIN);
}

export async function send(action: Action, isRetry = false): Promise<void> {
  const { account, options, settings, spendsCoins } = action;
  if (action.txid) await action.yieldToNewer();
  if (!action.txid) await account.inTurn(() => sign(action, isRetry || spendsCoins));
  const { txid, transaction } = action;
  const heard = await hear(action);
  if (action.completed) return; // its change was listed meanwhile
  if (action.txid !== txid) return send(action); // an older change has come first: this one is signed anew
  if (!heard) return action.markSent();

  const { failure, refusal } = heard;
  action.markChecked(heard.known + heard.unknown > 0);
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
    action.discardTransaction();
    return send(action, true);
  }
  if (isReturn) return endReturn(action, heard.silent);
  if (refusal === options.doneCode) {
    action.dropTransaction();
    return action.setCompleted();
  }
  if (UNEXPLAINED.includes(refusal!))
    action.logerror({ ...nodeCall(action, action.hex!), error: action.packError(failure) });
  action.reject(refusal!);
  action.announce();
  throw refusal;
}

/**
 * Offers it to the nodes, and asks all of them for it, since one may refuse what another has. Nothing when one has just
 * taken it. Coins wait for those who say nothing; anything else goes by the word of those who answer.
 */
async function hear(action: Action) {
  const { account, spendsCoins, transaction, txid } = action;
  const { api } = account.parent;
  const { isTaken, failure, open } = await offer(action);
  if (isTaken && !transaction) return undefined;
  const nodes = await lookUpWide(api, txid!, account.address);
  const refusal = failure === undefined ? undefined : codeOf(failure);
  const isEarly = !nodes.known && needsOther(action); // what it spends may still come
  let silent = Number(isEarly && MAY_BE_SPENT.includes(refusal!));
  if (spendsCoins) silent = nodes.known ? nodes.silent : Math.max(nodes.silent, open + Number(isEarly));
  // until its change is listed, its coins stay reserved
  const confirmed = nodes.confirmed && (await account.loadUnspents()) ? nodes.confirmed : 0;
  return { ...nodes, silent, confirmed, failure, refusal };
}

/** Whether another device has published the profile since this one was signed, or has begun to wait: it would undo that. */
export async function isOvertaken({ account, object, hex, settings, added }: Action): Promise<boolean> {
  if (object.type !== "userInfo" || settings.isOutdated || (!hex && isWithin(added, MINUTE))) return false;
  const { timeDifference = 0 } = account.parent.app.platform;
  const since = hex ? bitcoin.Transaction.fromHex(hex).nTime : Number(added) / SECOND + timeDifference;
  const { own } = await historySince(account.parent.provenOutputs, account.address, since);
  const fromHere = account.getActions().map(({ txid }) => txid); // while the clock was wrong they may have got a later time
  return own.some((made) => isOfKind(made, object.type) && !fromHere.includes(made.getId()));
}

/** Why it is not handed over any more. */
function endOf(action: Action): Code | undefined {
  if (action.settings.isOutdated) return "actions_collision";
  if (action.isRefundable && !action.transaction && isTooLate(action)) return "actions_rejectedFromNodes_ignore";
  return action.hex ? undefined : -25; // earlier versions have not kept what they signed
}

/** Gives it to all nodes at once. `open`: how many have not refused it. */
async function offer(action: Action) {
  const { account, txid, spendsCoins } = action;
  const end = action.rejected ? undefined : endOf(action);
  if (end || action.rejected) return { isTaken: false, failure: end, open: 0 };
  const { method, parameters } = nodeCall(action, action.hex!);
  const { api } = account.parent;
  const refusals: unknown[] = [];
  const patience = spendsCoins ? COINS_PATIENCE_MS : PATIENCE_MS;
  const asked = api.get.proxies().map(async (proxy) => {
    try {
      const answer = api.rpc(method, parameters, { proxy: proxy.id, once: true });
      if ((await withTimeout(answer, proxy.isSilent ? SHORT_PATIENCE_MS : patience, method)) === txid) return;
    } catch (failure) {
      const code = codeOf(failure);
      if (code === IS_THERE) return;
      if (!isLostAnswer(code)) refusals.push(failure);
    }
    throw "actions_noAnswer";
  });
  const isTaken = await Promise.any(asked).then(
    () => true,
    () => false,
  );
  return { isTaken, failure: refusals[0], open: asked.length - refusals.length };
}

/** Stored before a node gets it: after a reload it is handed over again, never built anew beside this one. */
async function sign(action: Action, loadsAnew: boolean): Promise<void> {
  const { account, isPayment, settings } = action;
  const { tx, inputs, outputs } = await assemble(action, loadsAnew, settings.calculateFee);
  await action.yieldToNewer(); // it may have waited for long
  if (action.rejected) throw action.rejected; // called off meanwhile
  if (isPayment && isTooLate(action)) throw "actions_rejectedByTime"; // the device may have slept
  const ttxid = tx.getId();
  action.sign({ ttxid, hex: tx.toHex(), inputs, outputs });
  action.setUpdated();
  account.trigger(action);
  if (!settings.takesBack && !account.parent.hasStored(ttxid)) {
    action.discardTransaction();
    throw "actions_notStored";
  }
}
