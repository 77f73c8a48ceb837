/** Coins for other people. */
export { default as DonateModal } from "./DonateModal.vue";
export { usePayee, type Payee } from "./usePayee";
export { useWallet } from "./useWallet";
