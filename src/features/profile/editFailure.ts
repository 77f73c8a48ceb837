import type { EditUserDataResult } from "#entities/platform/profileEdit";
import { extractErrorCode } from "#entities/platform/errorCode";
import { PROXIES_DISAGREE } from "#entities/platform/node/quorum";
import type { TextKey } from "#shared/i18n/index";

/** Error code of a node for a name that is taken. */
const NAME_REFUSED = 18;

/** The error message for a profile that could not be published. */
export function editFailure(result: EditUserDataResult | undefined): TextKey {
  if (!result || result.success) return "profile.saveFailed";
  if (result.error === PROXIES_DISAGREE) return "profile.unclear";
  if (result.error === "actions_waitConfirmation") return "profile.changing";
  if (result.reason !== "rejected") return "profile.saveFailed";
  if (result.error.includes("no coins")) return "keys.needsCoins";
  return extractErrorCode(result.error) === NAME_REFUSED ? "register.nameTaken" : "profile.refused";
}
