/** The signed-in account's coins, and transfers to other people. */
export { formatNuvot, formatUnits, parseAmount, UNITS_PER_COIN } from "./amounts";
export { findTransaction, isAuthor, type PaidTransaction } from "./paidTransaction";
export { useWalletStore } from "./store";
export type { FeeMode, OpenTransfer, SentTransfer, TransferOffer } from "./transfers";
