/** The signed-in account's coins, and transfers to other people. */
export { formatNuvot, formatUnits, parseAmount } from "./amounts";
export { useWalletStore } from "./store";
export type { FeeMode, SentTransfer, Transfer, TransferOffer } from "./transfers";
