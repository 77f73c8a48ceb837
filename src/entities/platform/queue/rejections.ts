/** Reacts to a rejection: asks the user for another name or a faucet for coins, or tries again later. */
import type { Account } from "./account";
import type { Action } from "./action";
import { codeOf, errorCodesAndActions, type Code } from "./failures";

const SUPPORT_CODES: Code[] = ["noproxywithwallet", "error", "iplimit", "uniq"];

/** Throws the code that remains when the rejection can't be dealt with. */
export async function handleRejection(account: Account, action: Action, code: Code): Promise<void> {
  if (action.checkInAnotherSession) throw code;
  if (code === "actions_noinputs") return askForCoins(account, action, code);
  if (!action.controlReject(code)) throw code;
  if (action.object.type === "userInfo" && Number(code) === 18) return askForName(account, action, code);
  if (!Object.hasOwn(errorCodesAndActions, code)) throw code;
  await errorCodesAndActions[code](action, code);
}

async function askForCoins(account: Account, action: Action, code: Code): Promise<void> {
  if (account.checkRequestUnspentsInAnotherSession) throw code;
  const isNewcomer = action.object.type === "userInfo" && account.getStatus() !== "registered";
  const reason = isNewcomer ? "registration" : "balance";
  try {
    await withUser(account, action, code, () => requestUnspents(account, { reason }));
  } catch {
    action.checkInAnotherSession = true;
    account.checkRequestUnspentsInAnotherSession = true;
  }
}

/** For a name that the nodes refuse. The action stays rejected with their code unless the user gives another name. */
async function askForName(account: Account, action: Action, code: Code): Promise<void> {
  const { ui } = account.parent.app.platform;
  const ask = () => ui.edituserinfo("changeUserName", (component) => (account.interaction = component));
  try {
    await withUser(account, action, code, ask);
  } catch {
    action.checkInAnotherSession = true;
  }
}

/** Asks the user one question at a time, and only for the account that is signed in. */
async function withUser<T>(account: Account, action: Action, error: Code, ask: () => Promise<T>): Promise<T> {
  if (!account.isCurrentAccount()) throw "actions_userInteractive";
  if (account.waitUserAction) throw "actions_waitUserInteractive";
  account.startWaiting({ action: action.id, error });
  try {
    return await ask();
  } finally {
    account.clearThisWaitUserAction();
  }
}

/** Asks a proxy's faucet for free coins, after a captcha. */
export async function requestUnspents(
  account: Account,
  parameters: { reason: string },
  options?: { proxy: string },
): Promise<{ action: unknown; proxy: string }> {
  const { api, app } = account.parent;
  const proxy = options ?? { proxy: (await api.get.proxywithwalletls()).id };
  const { ui } = app.platform;
  const captcha = await ui.captcha(parameters.reason, (component) => (account.interaction = component), proxy);
  try {
    const request = { address: account.address, captcha: captcha.id, key: parameters.reason };
    const answer = await api.fetchauth("free/balance", request, proxy);
    account.willChangeUnspentsCallback(answer, proxy);
    return { action: answer, proxy: proxy.proxy };
  } catch (failure) {
    console.error("[action] no free coins:", failure);
    const code = codeOf(failure);
    if (code === "captcha") return requestUnspents(account, parameters, proxy);
    if (SUPPORT_CODES.includes(code)) {
      const support = async () => ui.support(parameters.reason, { ...parameters, error: failure, proxy: proxy.proxy });
      support().catch(() => {});
    }
    throw failure;
  }
}
