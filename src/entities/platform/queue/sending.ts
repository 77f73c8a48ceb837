/**
 * Hands a transaction to the nodes, and finds out what became of it when their answer is lost.
 *
 * That nobody pays twice is decided in four places. `send` stores the transaction's id before a node gets it, and asks all nodes
 * for it when the answer says nothing. `Action.processing` goes on from there, also after a reload. `findGivenUp` sees to what
 * counted as lost and may still arrive, with the outputs that `claimedOutputs` chooses. And `wallet/transfers.ts` begins no
 * transfer before the end of the last one is known.
 */
import type { Action } from "./action.ts";
import { assemble, nodeCall } from "./assembly.ts";
import { codeOf, type Code } from "./failures.ts";
import { keyOf, lookUpWide } from "./lookup.ts";
import type { NodeClient } from "./page.ts";
import { HOUR, inFuture, isAhead, isWithin, MINUTE, SECOND } from "./times.ts";
import type { UnspentOutput } from "./unspents.ts";

const FIRST_CHECK_MS = 35 * SECOND;
const LOOK_AGAIN_MS = 10 * SECOND;
const PAY_WITHIN = MINUTE;
const SPEND_WITHIN = 12 * HOUR;
const ASK_OTHERS_MS = 3 * SECOND;
/** The chosen outputs may have been spent meanwhile: built once more with fresh ones. */
const REBUILD: Code[] = [-27, -26, -25, 16, 261];
const UNEXPLAINED: Code[] = [...REBUILD, 26];
/** The time-out, and nodes that are busy: the transaction may have arrived all the same. */
const NO_ANSWER: Code[] = [2000, 408, 429, -28, -1];

const pause = (ms: number) => new Promise<void>((resolve) => setTimeout(resolve, ms));

export function isTooLate({ options, spendsCoins, added, until }: Action): boolean {
  if (spendsCoins) return !isWithin(added, options.isPayment ? PAY_WITHIN : SPEND_WITHIN);
  return Boolean(until && !isAhead(until));
}

export async function send(action: Action, isRetry = false, fee?: number): Promise<void> {
  const { account, spendsCoins } = action;
  const { api } = account.parent;
  const { method, parameters, delayedUntil } = await account.inTurn(() => prepare(action, isRetry, fee));
  const txid = action.ttxid!;

  const accept = (id: string) => markSent(action, id, delayedUntil);
  try {
    const answer: unknown = await api.rpc(method, parameters);
    if (spendsCoins && answer !== txid) throw "actions_noAnswer";
    return accept(typeof answer === "string" ? answer : txid);
  } catch (failure) {
    const code = codeOf(failure);
    const isLost = typeof code !== "number" || NO_ANSWER.includes(code);
    if (isLost) await pause(LOOK_AGAIN_MS);
    if (isLost || spendsCoins || REBUILD.includes(code)) {
      const nodes = await lookUpWide(api, txid);
      if (nodes.known) return accept(txid);
      const isOpen = spendsCoins ? isLost || nodes.silent : isLost && !nodes.unknown;
      if (isOpen) {
        action.sending = new Date(); // it may still be on its way: later passes look it up
        action.save();
        throw code;
      }
    }
    if (!spendsCoins) forgetSend(action);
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
    forgetSend(action);
    throw "actions_notStored";
  }
  return assembled;
}

/**
 * What was given up may have arrived since: before there is another, the user must know. It is looked for after the outputs were
 * listed. Where no node has it, either the new transaction spends an output which that one needs, or that one can't come any
 * more, since all nodes say that none of its outputs is left.
 */
async function findGivenUp({ account, object }: Action, inputs: UnspentOutput[]): Promise<void> {
  const { api } = account.parent;
  const spent = new Set(inputs.map(keyOf));
  for (const earlier of account.getActions(object.type, ({ isGivenUp }) => isGivenUp)) {
    const isReplaced = earlier.inputs?.some((input) => spent.has(keyOf(input)));
    const looking = lookUpWide(api, (earlier.transaction ?? earlier.ttxid)!);
    const nodes = await (isReplaced ? Promise.race([looking, pause(ASK_OTHERS_MS)]) : looking);
    if (nodes?.known) {
      earlier.resume();
      earlier.settings.hasTurnedUp = true;
    } else if (!isReplaced && (nodes!.silent || (await maySpend(api, earlier.inputs ?? []))))
      throw "actions_inputs_not_updated";
  }
  const late = account.getActions(object.type, ({ settings }) => Boolean(settings.hasTurnedUp));
  for (const action of late) {
    delete action.settings.hasTurnedUp;
    action.save();
  }
  if (late.length) throw "actions_arrivedLate";
}

/** Whether some node lists one of the outputs as unspent, or doesn't tell. */
async function maySpend(api: NodeClient, outputs: UnspentOutput[]): Promise<boolean> {
  const keys = new Set(outputs.map(keyOf));
  const addresses = [...new Set(outputs.map(({ address }) => address))];
  const answers = Object.values(await api.rpcwide("txunspent", [addresses, 1, 9_999_999]));
  const isSpent = (listed: unknown) => !Array.isArray(listed) || !listed.some((output) => keys.has(keyOf(output)));
  return !answers.every(({ data, error }) => !error && isSpent(data));
}

export function markSent(action: Action, txid: string, delayedUntil = 0): void {
  action.transaction = txid;
  action.sent = new Date();
  delete action.sending;
  delete action.ttxid;
  delete action.hex;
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
  delete action.hex;
}
