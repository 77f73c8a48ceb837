/** So many key pairs each account has. */
export const HCRYPTO_KEY_COUNT = 12;
