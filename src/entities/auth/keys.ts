/**
 * Derives an account's key pair from a recovery phrase (BIP 39) or private key, and its twelve encryption key pairs from
 * that (BIP 32).
 */
import type { EncryptionKeyEntry } from "#entities/chat/types";
import { bytesToHex, hexToBytes } from "@noble/hashes/utils.js";
import { chainLibrary, type KeyPair } from "#entities/platform/legacy";
import { readSecret } from "./typedSecret";

export const KeyPairFactory = {
  determineKeyPairSource(text: string): "mnemonic" | "privateKey" {
    return chainLibrary().bip39.validateMnemonic(readSecret(text)) ? "mnemonic" : "privateKey";
  },

  getFromMnemonic(phrase: string): KeyPair {
    const { bip32, bip39, ECPair } = chainLibrary();
    const master = bip32.fromSeed(bip39.mnemonicToSeedSync(readSecret(phrase)));
    return ECPair.fromWIF(master.derivePath("m/44'/0'/0'/0'").toWIF());
  },

  /** A key in hex or WIF. Its public key is always the compressed one, so both forms give the same account. */
  getFromPrivateKey(text: string): KeyPair {
    const { ECPair } = chainLibrary();
    const key = readSecret(text);
    const bytes = /^[\da-f]{64}$/i.test(key) ? hexToBytes(key) : ECPair.fromWIF(key).privateKey!;
    return ECPair.fromPrivateKey(bytes);
  },

  /** Throws when the text is neither a recovery phrase nor a private key. */
  create(text: string): KeyPair {
    return this.determineKeyPairSource(text) === "mnemonic" ? this.getFromMnemonic(text) : this.getFromPrivateKey(text);
  },
};

export interface AccountKeys {
  address: string;
  /** 64 lower-case hex digits. */
  privateKey: string;
}

export function accountFromSecret(secret: string): AccountKeys {
  const pair = KeyPairFactory.create(secret);
  const address = chainLibrary().payments.p2pkh({ pubkey: pair.publicKey }).address;
  if (!address) throw new Error("Failed to derive address");
  return { address, privateKey: bytesToHex(pair.privateKey!) };
}

let cache: { privateKey: string; keys: readonly EncryptionKeyEntry[] } | null = null;

/** Other users encrypt messages to the account with the public keys of these pairs. Those of the last account are cached. */
export function deriveEncryptionKeys(privateKey: string): readonly EncryptionKeyEntry[] {
  if (cache?.privateKey === privateKey) return cache.keys;
  const { bip32, ECPair } = chainLibrary();
  const parent = bip32.fromSeed(hexToBytes(privateKey)).derivePath("m/33'/0'/0'");
  const keys = Array.from({ length: 12 }, (_, i) => {
    const child = parent.deriveHardened(i + 1);
    const secret = child.privateKey!;
    const pair = ECPair.fromPrivateKey(secret);
    return { pair: pair as EncryptionKeyEntry["pair"], public: bytesToHex(child.publicKey), private: secret };
  });
  cache = { privateKey, keys: Object.freeze(keys) };
  return cache.keys;
}

/** The encryption keys that the account's profile on the chain must list. */
export const ownPublicKeys = (privateKey: string): string[] =>
  deriveEncryptionKeys(privateKey).map((key) => key.public);

export function forgetEncryptionKeys(): void {
  cache = null;
}
