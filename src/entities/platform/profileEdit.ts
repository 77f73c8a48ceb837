import { withTimeout } from "#shared/lib/async/timeout";
import { extractErrorCode } from "./errorCode";
import type { Actions, Action, UserInfo } from "./legacy";
import { DAY, inFuture } from "#entities/platform/queue/times";
import { BUSY_CODES } from "./refusal";

const COINS_TIMEOUT_MS = 15_000;
const FIRST_PROFILE_TIMEOUT_MS = 45_000;
const PROFILE_EDIT_TIMEOUT_MS = 30_000;

export type EditUserDataResult =
  { success: true; action: Action } | { success: false; reason: "network" | "timeout" | "rejected"; error: string };

async function sendFirst(actions: Actions, address: string, record: UserInfo): Promise<Action> {
  const loading = actions.addAccount(address).loadUnspents();
  await withTimeout(loading, COINS_TIMEOUT_MS, "loadUnspents").catch(() => {}); // the queue reports what is missing
  const action = actions.addAction(address, record); // returns the same action while it is pending
  const sending = action.transaction ? undefined : action.processingWithIteractions(true);
  const failure: unknown = await sending?.then(() => "actions_notSent").catch((error: unknown) => error);
  if (action.transaction || action.completed) return action;
  throw action.rejected ? String(action.rejected) : failure;
}

/** Sends an account's first profile. Rejects with the bare reason, from which callers can read a node's code. */
export const sendFirstProfile = (...profile: Parameters<typeof sendFirst>): Promise<Action> =>
  withTimeout(sendFirst(...profile), FIRST_PROFILE_TIMEOUT_MS, "registerUserProfile");

/**
 * Resolves even if the profile is not sent in time, since the queue goes on. Rejects if the profile is refused, or if
 * the account has no coins or they can't be loaded.
 */
async function send(actions: Actions, address: string, record: UserInfo): Promise<Action> {
  const account = actions.addAccount(address);
  const loading = () => withTimeout(account.loadUnspents(), COINS_TIMEOUT_MS, "loadUnspents");
  if (account.actualBalance().total <= 0 && !(await loading())) throw "actions_inputs_not_updated";
  if (account.actualBalance().total <= 0) throw new Error("rejected: no coins"); // it would stay in the queue forever
  const action = actions.addAction(address, record);
  const sending = actions.addActionAndSendIfCan(record, null, address); // sends the pending action, not a second one
  await withTimeout(sending, PROFILE_EDIT_TIMEOUT_MS, "editUserData").catch((failure: unknown) => {
    if (!action.isOnItsWay) throw failure;
  });
  // the user sees the profile as saved, so it is still sent if the page is closed now and opened again within days;
  // after weeks it could undo a newer edit
  action.until = inFuture(7 * DAY);
  action.save();
  return action;
}

function reasonOf(error: unknown, text: string): "network" | "timeout" | "rejected" {
  if (text.includes("timed out")) return "timeout";
  const code = extractErrorCode(error);
  const isRefusal = /rejected|invalid|code\s*1\d/i.test(text) || (code !== null && !BUSY_CODES.includes(code));
  return isRefusal ? "rejected" : "network";
}

/** Sends a changed profile. Never rejects: the result says what went wrong. */
export async function sendProfile(actions: Actions, address: string, record: UserInfo): Promise<EditUserDataResult> {
  try {
    return { success: true, action: await send(actions, address, record) };
  } catch (failure) {
    console.warn("[appInit] editUserData failed:", failure);
    const error = failure instanceof Error ? failure.message : String(failure);
    return { success: false, reason: reasonOf(failure, error), error };
  }
}
