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
  await withTimeout(loading, COINS_TIMEOUT_MS, "loadUnspents").catch(() => {}); // the queue tells what is missing
  const action = actions.addAction(address, record); // the same one while it is on its way
  const sending = action.transaction ? undefined : action.processingWithIteractions(true);
  const failure: unknown = await sending?.then(() => "actions_notSent").catch((error: unknown) => error);
  if (action.transaction || action.completed) return action;
  throw action.rejected ? String(action.rejected) : failure;
}

/** Sends an account's first profile. Fails with the bare reason, so that callers can read a node's code from it. */
export const sendFirstProfile = (...profile: Parameters<typeof sendFirst>): Promise<Action> =>
  withTimeout(sendFirst(...profile), FIRST_PROFILE_TIMEOUT_MS, "registerUserProfile");

/** What the queue has goes out, however long that takes: only a refusal ends it. */
async function send(actions: Actions, address: string, record: UserInfo): Promise<Action> {
  const account = actions.addAccount(address);
  const loading = () => withTimeout(account.loadUnspents(), COINS_TIMEOUT_MS, "loadUnspents");
  if (account.actualBalance().total <= 0 && !(await loading())) throw "actions_inputs_not_updated";
  if (account.actualBalance().total <= 0) throw new Error("rejected: no coins"); // it would wait in the queue for ever
  const action = actions.addAction(address, record);
  const sending = actions.addActionAndSendIfCan(record, null, address);
  await withTimeout(sending, PROFILE_EDIT_TIMEOUT_MS, "editUserData").catch((failure: unknown) => {
    if (!action.isOnItsWay) throw failure;
  });
  // it counts as saved, and the page may close before a block frees its coins; weeks later, a newer one might not be found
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
