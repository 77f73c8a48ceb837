/** So many key pairs each account has. */
export const HCRYPTO_KEY_COUNT = 12;

/** Begins the error that names whoever has published what is no key. */
export const INVALID_KEYS_OF = "no keys: ";
