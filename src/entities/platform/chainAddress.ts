/** The shape of a chain address: base58, "P" first on the main network, "T" on the test network. */
export const CHAIN_ADDRESS_PATTERN = /^[PT][1-9A-HJ-NP-Za-km-z]{33}$/;
