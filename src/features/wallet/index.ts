/** Payments to other people, and the balance. */
export { default as DonateModal } from "./DonateModal.vue";
export { useBalance } from "./useBalance";
export { usePayee } from "./usePayee";
export { useWallet } from "./useWallet";
