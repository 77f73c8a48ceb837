/** Accounts of this device: sign-in, registration, keys, and the start of the active account's chat. */
export { onChainActivity } from "./chatStart/chainEvents";
export { onChatStart, type ChatHooks } from "./chatStart/hooks";
export { accountFromSecret, deriveEncryptionKeys, KeyPairFactory, type AccountKeys } from "./keys";
export type { ProfileTexts } from "#entities/platform/profileRecord";
export type { KeyRepublishResult } from "./publishedKeys";
export type { SecretFault } from "./typedSecret";
export { useAuthStore } from "./store";
