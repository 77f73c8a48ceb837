/** Whether a block has what was handed over. One node alone could say so, and keep it to itself. */
import type { Action } from "./action.ts";
import { nodeCall } from "./assembly.ts";
import { lookUpWide } from "./lookup.ts";
import { endReplaced } from "./replacement.ts";
import { send } from "./sending.ts";
import { HOUR, inFuture, isAhead, isWithin, MINUTE, SECOND } from "./times.ts";

const CHECK_EVERY = 65 * SECOND;
/** So long another node may deny it, or be silent. */
const DOUBT_COINS = 24 * HOUR;
const DOUBT_RECORDS = 5 * MINUTE;

export async function checkConfirmation(action: Action): Promise<void> {
  const { account, options, settings, spendsCoins, isUndecided } = action;
  const { api, provenOutputs } = account.parent;
  const longest = options.delayedNtime ? Infinity : CHECK_EVERY;
  if (isAhead(action.checkConfirmationUntil, longest)) throw "actions_alreadyCheckConfirmation";
  action.checkConfirmationUntil = inFuture(CHECK_EVERY);

  const { known, found, unknown, silent } = await lookUpWide(api, action.txid!);
  const signed = found && (await provenOutputs.asSigned(action.txid!, found).catch(() => undefined));
  if (signed) {
    account.addUnspentFromTransaction(signed);
    account.removeInputsFromTransaction(signed);
    action.outputs = []; // the account has them now
    const since = action.sent ?? action.added;
    const isOld = !isWithin(since, DOUBT_RECORDS);
    const isHeard = !silent || (spendsCoins ? !isWithin(since, DOUBT_COINS) : isOld);
    if (isHeard && (!unknown || (isUndecided && isOld))) return action.setCompleted();
    if (settings.takesBack && isOld) endReplaced(action); // the next payment spends what came back
  }
  if (unknown && !known && !isUndecided) return send(action);
  if (action.hex && !settings.isOutdated && !isUndecided) {
    const { method, parameters } = nodeCall(action, action.hex);
    void api.rpcwide(method, parameters); // who has it could keep it back
  }
  throw "actions_waitConfirmation";
}
