/** What a newcomer does before there is an account to sign in with. None of it needs the chat engine. */
export { fetchCaptcha, findRegistrationProxy, isCaptchaSolved, submitCaptcha } from "./freeCoins";
export { checkUsername, generateRegistrationKeys, stopRegistering } from "./newAccount";
export { loadMnemonic, phraseOf } from "./phrase";
export { recordName, takePlace } from "./place";
export type { RegistrationPhase, RegistrationProfile } from "./state";
