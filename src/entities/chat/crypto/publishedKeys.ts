/** The number of key pairs of each account. */
export const HCRYPTO_KEY_COUNT = 12;

/** The error for invalid published keys begins with this. The hex name of their owner follows. */
export const INVALID_KEYS_OF = "no keys: ";
