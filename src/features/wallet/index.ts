/** Coins for other people. */
export { default as DonateModal } from "./DonateModal.vue";
export { usePayee, type Payee } from "./usePayee";
export { useTransferMessages } from "./useTransferMessages";
