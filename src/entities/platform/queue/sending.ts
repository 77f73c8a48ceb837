/**
 * Signs an action's transaction and broadcasts it. The signed transaction is stored, and broadcast to all nodes again
 * and again until it is in a block or fails. Another is signed in its place only when its inputs are spent.
 */
import { withTimeout } from "#shared/lib/async/timeout";
import { bitcoin } from "#entities/platform/chain/index";
import type { Action } from "./action";
import { assemble } from "./assembly";
import { codeOf, ALREADY_KNOWN, isLostAnswer, MAY_BE_SPENT, MISSING_INPUTS, type Code } from "./failures";
import { outcomeOf, type NodeCounts } from "./outcome";
import { lookUpAtAllNodes } from "./lookup";
import { nodeCall } from "./payload";
import { transactionsSince } from "./ownTransactions";
import { isOfKind } from "./verifiedTransactions";
import { endRefund, spendsUnconfirmed } from "./replacement";
import { HOUR, isFuture, isWithin, MINUTE, SECOND } from "./times";

const SIGN_TRANSFER_TIMEOUT_MS = MINUTE;
const SEND_TRANSFER_TIMEOUT_MS = 20 * MINUTE;
const PAYMENT_TIMEOUT_MS = 12 * HOUR;
/** For a node's reply to the broadcast. If it accepts the transaction later, the next look-up finds that out. */
const REPLY_TIMEOUT_MS = 3 * SECOND;
const PAYMENT_REPLY_TIMEOUT_MS = 10 * SECOND;
/** For a node that has not responded lately. */
const SHORT_TIMEOUT_MS = SECOND / 2;
const UNEXPECTED: Code[] = [...MAY_BE_SPENT, 26];

/** A transfer is signed within a minute or never, and given up after a while: nobody expects it hours later. */
export function isTooLate({ isTransfer, isRefundable, added, until, hex }: Action): boolean {
  if (!isRefundable) return Boolean(until && !isFuture(until));
  const transferTimeoutMs = hex ? SEND_TRANSFER_TIMEOUT_MS : SIGN_TRANSFER_TIMEOUT_MS;
  return !isWithin(added, isTransfer ? transferTimeoutMs : PAYMENT_TIMEOUT_MS);
}

/** Signs the transaction if there is none, broadcasts it, and acts on what the nodes reply. */
export async function send(action: Action, isRetry = false): Promise<void> {
  const { account, options, settings, spendsCoins } = action;
  if (action.txid) await action.stopIfSuperseded();
  if (!action.txid) await account.lockOutputs(() => sign(action, isRetry || spendsCoins));
  const { txid, transaction } = action;
  const replies = await broadcastAndLookUp(action);
  if (action.completed) return; // its change output is listed by now
  if (action.txid !== txid) return send(action); // a conflicting transaction was mined first, and this one discarded
  if (replies === "accepted") return action.markSent();

  const { failure, refusal, known, unknown, silent } = replies;
  action.markChecked(known + unknown > 0);
  const { attempts } = action;
  const isRefund = Boolean(settings.takesBack);
  const outcome = outcomeOf(replies, { refusal, attempts, spendsCoins, isRefund });
  if (outcome === "confirmed") return action.setCompleted();
  if (outcome === "pending") {
    if (known && !transaction) return action.markSent();
    action.save();
    throw "actions_waitConfirmation";
  }
  if (outcome === "spent" && !isRetry) {
    action.discardTransaction();
    return send(action, true);
  }
  if (isRefund) return endRefund(action, silent);
  if (refusal === options.doneCode) {
    action.dropTransaction();
    return action.setCompleted();
  }
  if (UNEXPECTED.includes(refusal!))
    action.logerror({ ...nodeCall(action, action.hex!), error: action.packError(failure) });
  action.reject(refusal!);
  action.announce();
  throw refusal;
}

/**
 * Broadcasts the transaction, and looks it up at all nodes unless one has just accepted it: one node may refuse what
 * another has. A payment also waits for nodes that don't reply.
 */
async function broadcastAndLookUp(action: Action) {
  const { account, transaction, txid } = action;
  const { api } = account.parent;
  const { isAccepted, failure, unrefused } = await broadcast(action);
  if (isAccepted && !transaction) return "accepted";
  const nodes = await lookUpAtAllNodes(api, txid!, account.address);
  const refusal = failure === undefined ? undefined : codeOf(failure);
  const silent = countSilent(action, nodes, refusal, unrefused);
  // its inputs stay reserved until its change output is listed
  const confirmed = nodes.confirmed && (await account.loadUnspents()) ? nodes.confirmed : 0;
  return { ...nodes, silent, confirmed, failure, refusal };
}

/** The number of nodes without a conclusive reply. Only a payment waits for nodes that don't reply at all. */
function countSilent(action: Action, nodes: NodeCounts, refusal: Code | undefined, unrefused: number): number {
  if (nodes.known) return action.spendsCoins ? nodes.silent : 0;
  // a node that lacks the transaction whose change is spent refuses this one for now
  const isEarly = spendsUnconfirmed(action);
  if (!action.spendsCoins) return isEarly && MAY_BE_SPENT.includes(refusal!) ? 1 : 0;
  // of the broadcast, only a refusal is a reply: any other node may have the transaction by now
  return Math.max(nodes.silent, unrefused + Number(isEarly));
}

/** Whether another device has published a newer profile, which this one would undo. */
export async function isSuperseded({ account, object, hex, settings, added }: Action): Promise<boolean> {
  if (object.type !== "userInfo" || settings.isOutdated || (!hex && isWithin(added, MINUTE))) return false;
  const { timeDifference = 0 } = account.parent.app.platform;
  const since = hex ? bitcoin.Transaction.fromHex(hex).nTime : Number(added) / SECOND + timeDifference;
  const { own } = await transactionsSince(account.parent.verifiedTransactions, account.address, since);
  // transactions of this device may have a later time, from when its clock was wrong
  const fromHere = account.getActions().map(({ txid }) => txid);
  return own.some((transaction) => isOfKind(transaction, object.type) && !fromHere.includes(transaction.getId()));
}

/** Why the transaction is not broadcast any more. */
function stopReason(action: Action): Code | undefined {
  if (action.settings.isOutdated) return "actions_collision";
  if (action.isRefundable && !action.transaction && isTooLate(action)) return "actions_rejectedFromNodes_ignore";
  return action.hex ? undefined : MISSING_INPUTS; // earlier versions have not stored what they signed
}

/** Sends the transaction to all nodes at once. `unrefused` is the number of nodes that have not refused it. */
async function broadcast(action: Action) {
  const { account, txid, spendsCoins } = action;
  const reason = action.rejected ? undefined : stopReason(action);
  if (reason || action.rejected) return { isAccepted: false, failure: reason, unrefused: 0 };
  const { method, parameters } = nodeCall(action, action.hex!);
  const { api } = account.parent;
  const refusals: unknown[] = [];
  const timeoutMs = spendsCoins ? PAYMENT_REPLY_TIMEOUT_MS : REPLY_TIMEOUT_MS;
  const requests = api.get.proxies().map(async (proxy) => {
    try {
      const reply = api.rpc(method, parameters, { proxy: proxy.id, once: true });
      if ((await withTimeout(reply, proxy.isUnresponsive ? SHORT_TIMEOUT_MS : timeoutMs, method)) === txid) return;
    } catch (failure) {
      const code = codeOf(failure);
      if (code === ALREADY_KNOWN) return;
      if (!isLostAnswer(code)) refusals.push(failure);
    }
    throw "actions_noAnswer";
  });
  const isAccepted = await Promise.any(requests).then(
    () => true,
    () => false,
  );
  return { isAccepted, failure: refusals[0], unrefused: requests.length - refusals.length };
}

/** The transaction is stored before any node gets it, so that a reload broadcasts the same one again. */
async function sign(action: Action, forceReload: boolean): Promise<void> {
  const { account, isTransfer, settings } = action;
  const { tx, inputs, outputs } = await assemble(action, forceReload, settings.calculateFee);
  await action.stopIfSuperseded(); // it may have waited for long
  if (action.rejected) throw action.rejected; // cancelled by now
  if (isTransfer && isTooLate(action)) throw "actions_rejectedByTime"; // the device may have slept
  const ttxid = tx.getId();
  action.sign({ ttxid, hex: tx.toHex(), inputs, outputs });
  action.setUpdated();
  account.trigger(action);
  if (!settings.takesBack && !account.parent.hasStored(ttxid)) {
    action.discardTransaction();
    throw "actions_notStored";
  }
}
