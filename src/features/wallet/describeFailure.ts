import { refusalKey } from "#entities/platform/refusal";
import type { TextKey } from "#shared/i18n/index";

const texts: Record<string, TextKey> = {
  actions_tooManyInputs: "wallet.fundsFragmented",
  actions_amountTooSmall: "wallet.amountTooSmall",
  actions_feeChanged: "wallet.feeChanged",
  actions_stillOpen: "wallet.stillOpen",
};

/** The text for an error code of the action queue. */
export const describeFailure = (code: unknown, otherwise: TextKey): TextKey =>
  texts[String(code)] ?? refusalKey(code) ?? otherwise;
