/** One pass of the queue over an action: takes a step towards a block, and deals with a failure. */
import type { Action } from "./action";
import { codeOf, type Code } from "./failures";
import { refund } from "./replacement";
import { isTooLate, send } from "./sending";
import { LOOKUP_INTERVAL_MS, inFuture, isFuture, SECOND } from "./times";

const RECORD_CHECK_TIMEOUT_MS = 45 * SECOND;
/** With these codes the action stays queued. */
const TEMPORARY: Code[] = [
  "actions_inputs_not_updated",
  "actions_userInteractive",
  "actions_waitUserInteractive",
  "actions_waitUserStatus",
  "actions_tryingsend",
  "actions_checkFail",
];

/** Takes the action one step towards a block. Throws the reason when it can't. */
export async function takeStep(action: Action): Promise<void> {
  if (action.completed) throw "actions_completed";
  if (action.rejectWait && !isFuture(action.rejectWait)) action.retry();
  // a refunded payment or a superseded action is still looked up, since it may be mined first
  if (action.stage === "refunding") refund(action);
  else if (action.rejected && !(action.settings.isOutdated && action.canBeMined)) throw action.rejected;
  const maxWaitMs = action.delayedUntil ? Infinity : LOOKUP_INTERVAL_MS;
  if (isFuture(action.checkConfirmationUntil, maxWaitMs)) throw "actions_alreadyCheckConfirmation";
  if (!action.txid) await checkBeforeSigning(action);
  await send(action);
}

/** Throws the reason why the action can't be signed now. Rejects the action if it never can. */
async function checkBeforeSigning(action: Action): Promise<void> {
  const { account } = action;
  // only the page on which the user has pressed "Send" signs a transfer; any other page just reports that it failed
  if (action.isTransfer && action.isRestored)
    throw isTooLate(action) ? action.reject("actions_rejectedFromNodes_ignore") : "actions_tryingsend";
  if (isTooLate(action)) throw action.reject("actions_rejectedByTime");
  // a reload would lose it unnoticed
  if (!action.settings.takesBack && !account.parent.hasStored(action.id)) throw action.reject("actions_notStored");
  if (!action.options.sendWithNullStatus && !(await account.isRegistered())) throw "actions_waitUserStatus";
  if (action.object.checkloaded?.()) throw "actions_resourses";
  const fault = action.object.validation();
  if (fault) throw action.reject(fault);
  if (action.options.validation?.(action) === false) throw action.reject("validation");
  const { targetFields } = action.options;
  if (targetFields) {
    const author = await account.parent.verifiedTransactions.author(targetFields(action)[0].v);
    targetFields(action)[1].set(author); // an update from another tab may have replaced the record meanwhile
  }
  if (action.object.canSend) await checkRecord(action);
}

async function checkRecord(action: Action): Promise<void> {
  if (isFuture(action.checkedUntil, RECORD_CHECK_TIMEOUT_MS)) throw "actions_alreadyCheck";
  action.checkedUntil = inFuture(RECORD_CHECK_TIMEOUT_MS);
  const { app } = action.account.parent;
  const isAllowed = await new Promise<boolean>((resolve) => action.object.canSend!(app, resolve));
  if (!isAllowed) throw "actions_checkFail";
  action.checkedUntil = null;
}

/**
 * Takes one step and deals with its failure. With `rejectIfError`, any failure but a temporary one or a code in the given
 * list ends an action that is not signed yet.
 */
export async function processAndHandle(action: Action, rejectIfError?: boolean | string[]): Promise<void> {
  const { account } = action;
  account.parent.readOtherTabs();
  let code: Code | null = null;
  try {
    await action.processing();
  } catch (failure) {
    code = codeOf(failure);
  }
  if (code && !action.isTransfer && (code === "actions_noinputs" || action.controlReject(code))) {
    code = await account.actionRejectedWithTriggers(action, code);
  } else {
    if (code && isFinal(action, code, rejectIfError)) action.reject(code);
    action.announce();
  }
  if (code) throw code;
}

/** Whether the failure ends the action. A signed transaction is followed instead, since it may be mined. */
function isFinal(action: Action, code: Code, rejectIfError?: boolean | string[]): boolean {
  if (action.completed || action.txid) return false;
  if (action.isTransfer) return code !== "actions_tryingsend";
  if (code === "actions_notStored") return true;
  if (!rejectIfError || TEMPORARY.includes(code)) return false;
  return !Array.isArray(rejectIfError) || !rejectIfError.includes(String(code));
}
