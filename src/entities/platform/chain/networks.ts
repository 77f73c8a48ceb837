/** The prefixes of addresses and keys on the platform's chain. */
export interface Network {
  messagePrefix: string;
  /** Human-readable prefix of segregated-witness addresses. */
  bech32: string;
  bip32: { public: number; private: number };
  pubKeyHash: number;
  scriptHash: number;
  wif: number;
}

const host = globalThis as { testhalvora?: unknown; process?: { argv?: string[] } };

/** Decided once, when the library is evaluated: keys and addresses of two networks must never mix on one page. */
const isTestNetwork = Boolean(host.testhalvora) || Boolean(host.process?.argv?.includes("--test"));

const shared = {
  messagePrefix: "\x18Bitcoin Signed Message:\n",
  bech32: "bc",
  bip32: { public: 0x043587cf, private: 0x04358394 },
};

export const networks: { readonly bitcoin: Network } = {
  bitcoin: isTestNetwork
    ? { ...shared, pubKeyHash: 0x41, scriptHash: 0x4e, wif: 0x1e }
    : { ...shared, pubKeyHash: 0x37, scriptHash: 0x50, wif: 0x21 },
};
