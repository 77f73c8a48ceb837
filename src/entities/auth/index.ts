/** Accounts: who is signed in, the chat that runs for them, and the way to the platform. */
export { onChainActivity } from "./chatStart/chainEvents";
export { onChatStart, type ChatHooks } from "./chatStart/hooks";
export { accountFromSecret, deriveEncryptionKeys, KeyPairFactory, type AccountKeys } from "./keys";
export type { ProfileTexts } from "#entities/platform/profileRecord";
export type { KeyRepublishResult } from "./publishedKeys";
export type { SecretFault } from "./typedSecret";
export { useAuthStore } from "./store";
