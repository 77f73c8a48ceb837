/** Hands a transaction to the nodes, and finds out what became of it when their answer is lost. */
import type { Account } from "./account.ts";
import type { Action } from "./action.ts";
import { assemble } from "./assembly.ts";
import { codeOf, type Code } from "./failures.ts";
import { isUnknownTransaction, lookUp, lookUpWide } from "./lookup.ts";
import { HOUR, inFuture, isAhead, isWithin, MINUTE, SECOND } from "./times.ts";

const FIRST_CHECK_MS = 35 * SECOND;
const LOOK_AGAIN_MS = 10 * SECOND;
const PAY_WITHIN = MINUTE;
/** The chosen outputs may have been spent meanwhile: built once more with fresh ones. */
const REBUILD: Code[] = [-27, -26, -25, 16, 261];
const UNEXPLAINED: Code[] = [...REBUILD, 26];
/** The time-out, and nodes that are busy: the transaction may have arrived all the same. */
const NO_ANSWER: Code[] = [2000, 408, 429, -28, -1];

const pause = (ms: number) => new Promise((resolve) => setTimeout(resolve, ms));

export const isTooLate = ({ options, added, until }: Action): boolean =>
  options.isPayment ? !isWithin(added, PAY_WITHIN) : Boolean(until && !isAhead(until));

export async function send(action: Action, isRetry = false, fee?: number): Promise<void> {
  const { account, options } = action;
  const { api } = account.parent;
  const { tx, delayedUntil, method, parameters } = await account.inTurn(async () => {
    const assembled = await assemble(action, isRetry, fee);
    const { inputs, outputs } = assembled;
    if (options.isPayment) await findGivenUp(account);
    if (options.isPayment && isTooLate(action)) throw "actions_rejectedByTime"; // the device may have slept
    Object.assign(action, { sending: new Date(), ttxid: assembled.tx.getId(), inputs, outputs });
    // stored before the call: after a reload the transaction is looked up, never built anew beside this one
    action.announce();
    if (options.isPayment && !account.parent.hasStored(action.ttxid!)) {
      forgetSend(action);
      throw "actions_notStored";
    }
    return assembled;
  });
  const txid = tx.getId();

  const accept = (id: string) => markSent(action, id, delayedUntil);
  try {
    const answer: unknown = await api.rpc(method, parameters);
    if (options.isPayment && answer !== txid) throw "actions_noAnswer";
    return accept(typeof answer === "string" ? answer : txid);
  } catch (failure) {
    const code = codeOf(failure);
    const isLost = typeof code !== "number" || NO_ANSWER.includes(code);
    if (isLost) await pause(LOOK_AGAIN_MS);
    if (isLost || options.isPayment || REBUILD.includes(code)) {
      const nodes = await lookUpWide(api, txid);
      if (nodes.known) return accept(txid);
      const isOpen = options.isPayment ? isLost || nodes.silent : isLost && !nodes.unknown;
      if (isOpen) {
        action.sending = new Date(); // it may still be on its way: later passes look it up
        action.save();
        throw code;
      }
    }
    if (!options.isPayment) forgetSend(action);
    if (!isLost && !isRetry && REBUILD.includes(code)) {
      action.save();
      return send(action, true, fee);
    }
    if (UNEXPLAINED.includes(code)) action.logerror({ method, parameters, error: action.packError(failure) });
    if (!isLost) action.reject(code);
    action.announce();
    throw code;
  }
}

/**
 * A payment that was given up may have arrived since: before there is another, the user must know. It is looked for after
 * the outputs were listed: either the node has it by now, or the next one spends an output which that one needs.
 */
async function findGivenUp(account: Account): Promise<void> {
  for (const action of account.getActions(undefined, ({ isGivenUp }) => isGivenUp)) {
    const txid = (action.transaction ?? action.ttxid)!;
    const found = await lookUp(account.parent.api, txid).catch((failure: unknown) => {
      if (!isUnknownTransaction(failure)) throw failure;
    });
    if (!found) continue;
    if (found.txid !== txid) throw "actions_noAnswer";
    action.resume();
    action.settings.hasTurnedUp = true;
  }
  const late = account.getActions(undefined, ({ settings }) => Boolean(settings.hasTurnedUp));
  for (const action of late) {
    delete action.settings.hasTurnedUp;
    action.save();
  }
  if (late.length) throw "actions_arrivedLate";
}

export function markSent(action: Action, txid: string, delayedUntil = 0): void {
  action.transaction = txid;
  action.sent = new Date();
  delete action.sending;
  delete action.ttxid;
  if (delayedUntil) action.until = new Date(delayedUntil * SECOND + 12 * HOUR);
  action.checkConfirmationUntil = delayedUntil
    ? new Date(delayedUntil * SECOND + FIRST_CHECK_MS)
    : inFuture(FIRST_CHECK_MS);
  action.announce();
}

/** Frees the outputs for other actions. */
export function forgetSend(action: Action): void {
  delete action.inputs;
  delete action.outputs;
  delete action.sending;
  delete action.ttxid;
}
