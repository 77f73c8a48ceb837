/** The steps of the registration form before the account exists. None of them loads the chat. */
export { fetchCaptcha, findRegistrationProxy, isCaptchaSolved, submitCaptcha } from "./freeCoins";
export { checkUsername, generateRegistrationKeys, stopRegistering } from "./newAccount";
export { loadMnemonic, phraseOf } from "./phrase";
export { claimSlot, recordName } from "./slot"; // each tab has a slot for its form in the vault
export type { RegistrationPhase, RegistrationProfile } from "./state";
