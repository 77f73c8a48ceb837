import { withTimeout } from "#shared/lib/timeout";
import { extractErrorCode } from "./errorCode";
import type { Actions, Action, UserInfo } from "./legacy";
import { BUSY_CODES } from "./refusal";

const PROFILE_EDIT_TIMEOUT_MS = 30_000;

export type EditUserDataResult =
  { success: true; action: Action } | { success: false; reason: "network" | "timeout" | "rejected"; error: string };

async function send(actions: Actions, address: string, record: UserInfo): Promise<Action> {
  const account = actions.addAccount(address);
  await account.loadUnspents();
  if (account.actualBalance().total <= 0) throw new Error("rejected: no coins"); // it would wait in the queue for ever
  return actions.addActionAndSendIfCan(record, null, address);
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
    const action = await withTimeout(send(actions, address, record), PROFILE_EDIT_TIMEOUT_MS, "editUserData");
    return { success: true, action };
  } catch (failure) {
    console.warn("[appInit] editUserData failed:", failure);
    const error = failure instanceof Error ? failure.message : String(failure);
    return { success: false, reason: reasonOf(failure, error), error };
  }
}
