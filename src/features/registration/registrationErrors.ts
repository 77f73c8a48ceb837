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
  const isNetworkError = failure instanceof TypeError || text.includes("timed out");
  return isNetworkError || (failure as { code?: unknown } | null)?.code === 2000
    ? "register.networkErrorHint"
    : fallback;
}
