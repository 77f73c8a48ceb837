/** Whether a block has what was handed over. One node alone could say so, and keep it to itself. */
import type { Action } from "./action.ts";
import { nodeCall } from "./assembly.ts";
import { lookUpWide } from "./lookup.ts";
import { send } from "./sending.ts";
import { DAY, inFuture, isAhead, isWithin, MINUTE, SECOND } from "./times.ts";

const CHECK_EVERY = 65 * SECOND;
/** So long another node may be silent about what costs nothing. For coins, and where one denies it, that is a day. */
const RECORD_PATIENCE = 5 * MINUTE;

export async function checkConfirmation(action: Action): Promise<void> {
  const { account, settings, spendsCoins, isUndecided } = action;
  const { api, provenOutputs } = account.parent;
  const longest = action.delayedUntil ? Infinity : CHECK_EVERY;
  if (isAhead(action.checkConfirmationUntil, longest)) throw "actions_alreadyCheckConfirmation";
  action.checkConfirmationUntil = inFuture(CHECK_EVERY);

  const { known, found, unknown, silent } = await lookUpWide(api, action.txid!, account.address);
  const signed = found && (await provenOutputs.asSigned(action.txid!, found).catch(() => undefined));
  if (signed) {
    account.addUnspentFromTransaction(signed);
    account.removeInputsFromTransaction(signed);
    action.outputs = []; // the account has them now
    const patience = unknown || spendsCoins ? DAY : RECORD_PATIENCE;
    if (!(unknown + silent) || !isWithin(action.sent ?? action.added, patience)) return action.setCompleted();
  }
  if (unknown && !known && !isUndecided) return send(action);
  if (action.hex && !settings.isOutdated && !isUndecided) {
    const { method, parameters } = nodeCall(action, action.hex);
    void api.rpcwide(method, parameters); // who has it could keep it back
  }
  throw "actions_waitConfirmation";
}
