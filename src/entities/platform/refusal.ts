import type { TextKey } from "#shared/i18n/index";
import { extractErrorCode } from "./errorCode";
import { PROXIES_DISAGREE } from "#entities/platform/node/quorum";

/** Timeouts of the client, and errors of busy nodes. */
export const BUSY_CODES = [2000, 408, 429, -28, -1];

/** The error message for a refused action. Undefined when there is none for the code. */
export function refusalKey(failure: unknown): TextKey | undefined {
  const text = String(failure);
  if (text === PROXIES_DISAGREE) return "wallet.unconfirmed";
  if (text === "post_changed") return "post.changed";
  if (text === "actions_rated") return "postPlayer.alreadyRated"; // on another device
  if (text.endsWith("_wait")) return "wallet.coinsWaiting";
  if (/^actions_noinputs|smaller/i.test(text)) return "wallet.insufficientBalance";
  if (text === "actions_notStored") return "errors.send.storageFull";
  if (!navigator.onLine) return "register.networkErrorHint";
  const isLate = /inputs_not_updated$|rejectedByTime$|timed out/.test(text);
  const isBusy = isLate || BUSY_CODES.includes(extractErrorCode(failure) ?? 0);
  return isBusy ? "wallet.networkBusy" : undefined;
}
