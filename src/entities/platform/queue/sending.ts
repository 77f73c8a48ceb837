/**
 * Signs an action's transaction and hands it to the nodes. What is signed stays: it is stored, and handed over until it has arrived
 * or another has taken its place. The same wish is signed anew only when the outputs of the first transaction are gone.
 */
import type { Action } from "./action.ts";
import { assemble, nodeCall } from "./assembly.ts";
import { codeOf, isLostAnswer, MAY_BE_SPENT, type Code } from "./failures.ts";
import { handOver } from "./handOver.ts";
import { keyOf, lookUpWide } from "./lookup.ts";
import { doubtOlder, endReturn, needsOther } from "./replacement.ts";
import { DAY, HOUR, isAhead, isWithin, MINUTE, SECOND } from "./times.ts";

const PAY_WITHIN = MINUTE;
const SPEND_WITHIN = 12 * HOUR;
const GIVE_UP_AFTER = 20 * MINUTE;
const LOOK_AGAIN_MS = 10 * SECOND;
const UNEXPLAINED: Code[] = [...MAY_BE_SPENT, 26];

/** A payment is signed at once or never. Should no node take it then, nobody is surprised by it hours later. */
export function isTooLate({ isPayment, spendsCoins, settings, added, until, hex }: Action): boolean {
  if (!spendsCoins || settings.takesBack) return Boolean(until && !isAhead(until));
  const payWithin = hex ? GIVE_UP_AFTER : PAY_WITHIN;
  return !isWithin(added, isPayment ? payWithin : SPEND_WITHIN);
}

export async function send(action: Action, isRetry = false): Promise<void> {
  const { account, options, spendsCoins, settings } = action;
  if (action.txid) action.sending = new Date();
  else await account.inTurn(() => sign(action, isRetry || spendsCoins));
  action.save();

  // earlier versions have not kept what they signed
  const isEnded = settings.isOutdated || !action.hex || (!action.sent && isTooLate(action));
  const failure = isEnded ? "actions_waitConfirmation" : await offer(action);
  const code = codeOf(failure);
  const isSpent = MAY_BE_SPENT.includes(code);
  if (isSpent) await account.updateUnspents(0); // before they are asked for it: what it spends may be gone because it is there
  const nodes = failure ? await lookUpWide(account.parent.api, action.txid!) : undefined;
  if (action.completed) return; // its change was listed meanwhile
  if (!nodes || nodes.known) return action.markSent();
  const { unknown, silent } = nodes;
  // a node had it once, or one that is silent may have it, or what it spends has yet to arrive
  const patience = spendsCoins || action.sent ? DAY : isSpent ? GIVE_UP_AFTER : 0;
  const isDoubtful =
    silent || needsOther(action) ? isWithin(action.added, patience) : isWithin(action.sent, GIVE_UP_AFTER);
  const isGivenUp = settings.takesBack && unknown && !isWithin(action.added, DAY); // else a dead node would end all payments
  const isWaiting = isEnded ? !unknown : (isLostAnswer(code) && !isGivenUp) || isDoubtful;
  // another device has spent the same: that needs no second node
  const isStale = isSpent && unknown && !action.sent && !needsOther(action) && !areListed(action);
  const isFinal = isRetry || spendsCoins || settings.isOutdated;
  if (!isFinal && (isStale || (!isWaiting && ((isSpent && !silent) || !action.hex)))) {
    action.forgetSend();
    return send(action, true);
  }
  if (isWaiting) {
    action.sending = unknown && isLostAnswer(code) ? undefined : new Date(); // who refuses it is not asked all the time
    action.save();
    throw code;
  }

  delete action.sending;
  if (settings.takesBack) return endReturn(action);
  if (code === options.doneCode && !silent) {
    action.forgetSend();
    action.inputs = [];
    return action.setCompleted();
  }
  if (UNEXPLAINED.includes(code))
    action.logerror({ ...nodeCall(action, action.hex!), error: action.packError(failure) });
  const end = isEnded ? "actions_rejectedFromNodes_ignore" : code;
  action.reject(settings.isOutdated ? "actions_collision" : end);
  action.announce();
  throw action.rejected!;
}

const areListed = ({ account, inputs }: Action) => {
  const listed = new Set(account.unspents.value.map(keyOf));
  return inputs!.every((input) => listed.has(keyOf(input)));
};

/** Gives why no node has taken it. */
async function offer(action: Action): Promise<unknown> {
  const { method, parameters } = nodeCall(action, action.hex!);
  try {
    await handOver(action, method, parameters);
    return undefined;
  } catch (failure) {
    if (isLostAnswer(codeOf(failure))) await new Promise((resolve) => setTimeout(resolve, LOOK_AGAIN_MS));
    return failure;
  }
}

/** Stored before a node gets it: after a reload it is handed over again, never built anew beside this one. */
async function sign(action: Action, isFinal: boolean): Promise<void> {
  const { account, object, isPayment, spendsCoins, settings } = action;
  const isUndecided = () => account.getActions(object.type, (other) => other.isUndecided).length > 0;
  if (spendsCoins && !settings.takesBack && isUndecided()) throw "actions_inputs_not_updated";
  await doubtOlder(action);
  const { tx, inputs, outputs } = await assemble(action, isFinal, settings.calculateFee);
  if (action.rejected) throw action.rejected; // called off meanwhile
  if (isPayment && isTooLate(action)) throw "actions_rejectedByTime"; // the device may have slept
  Object.assign(action, { sending: new Date(), ttxid: tx.getId(), hex: tx.toHex(), inputs, outputs });
  action.setUpdated();
  account.trigger(action);
  if (!settings.takesBack && !account.parent.hasStored(action.ttxid!)) {
    action.forgetSend();
    throw "actions_notStored";
  }
}
