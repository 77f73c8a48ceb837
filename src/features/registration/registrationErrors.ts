import type { TextKey } from "#shared/i18n/index";

/** A proxy's words for a refusal. */
const REFUSALS: Record<string, TextKey> = {
  captcha: "register.captchaExpired",
  iplimit: "register.ipLimit",
  uniq: "register.alreadyRequested",
};

/** What to tell about a failed step. */
export function registrationErrorKey(failure: unknown, fallback: TextKey): TextKey {
  const text = failure instanceof Error ? failure.message : String(failure);
  if (Object.hasOwn(REFUSALS, text)) return REFUSALS[text];
  if (!navigator.onLine) return "register.networkErrorHint";
  if (text.startsWith("All registration proxies failed")) return "register.noProxy";
  const isCutOff = failure instanceof TypeError || text.includes("timed out");
  return isCutOff || (failure as { code?: unknown } | null)?.code === 2000 ? "register.networkErrorHint" : fallback;
}
