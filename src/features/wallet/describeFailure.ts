import type { TextKey } from "#shared/i18n/index";

/** The client's own time-out, and nodes that are busy. */
const BUSY: unknown[] = ["actions_inputs_not_updated", 2000, 408, 429, -28, -1];

const texts: Record<string, TextKey> = {
  actions_noinputs: "wallet.insufficientBalance",
  actions_totalAmountSmaller_amount_fee: "wallet.insufficientBalance",
  actions_totalAmountSmaller_amount_fee_wait: "wallet.notConfirmed",
  actions_tooManyInputs: "wallet.fundsFragmented",
  actions_amountTooSmall: "wallet.amountTooSmall",
  actions_feeChanged: "wallet.feeChanged",
};

/** What the user is told when the queue of chain actions fails with this code. */
export const describeFailure = (code: unknown, otherwise: TextKey): TextKey =>
  BUSY.includes(code) ? "wallet.networkBusy" : (texts[String(code)] ?? otherwise);
