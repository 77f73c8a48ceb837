import { codeOf, TIMED_OUT } from "#entities/platform/node/failures";
import type { TextKey } from "#shared/i18n/index";

/** Error messages of proxies. */
const REFUSALS: Record<string, TextKey> = {
  captcha: "register.captchaExpired",
  iplimit: "register.ipLimit",
  uniq: "register.alreadyRequested",
};

/** The text for a failed step. */
export function registrationErrorKey(failure: unknown, fallback: TextKey): TextKey {
  const text = failure instanceof Error ? failure.message : String(failure);
  if (Object.hasOwn(REFUSALS, text)) return REFUSALS[text];
  if (!navigator.onLine) return "register.networkErrorHint";
  if (text.startsWith("All registration proxies failed")) return "register.noProxy";
  const hasTimedOut = text.includes("timed out") || codeOf(failure) === TIMED_OUT;
  return hasTimedOut || failure instanceof TypeError ? "register.networkErrorHint" : fallback;
}
