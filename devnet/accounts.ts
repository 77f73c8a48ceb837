/** Derives an account's address and chat keys from a recovery phrase or private key, as the messenger does. */
import { bip32, bip39, crypto, ECPair, payments } from "#entities/platform/chain/index";

export interface DevnetAccount {
  address: string;
  /** Hexadecimal. */
  privateKey: string;
  /** The twelve public keys with which other users encrypt messages to this account. */
  chatKeys: string[];
}

const hex = (bytes: Uint8Array) => Buffer.from(bytes).toString("hex");

/** Home servers reject user names of digits only. One address in 2,000 would give such a name, so its phrase is not used. */
export function newPhrase(): string {
  const phrase = bip39.generateMnemonic();
  return /^\d+$/.test(hex(Buffer.from(accountFromPhrase(phrase).address))) ? newPhrase() : phrase;
}

export function accountFromPhrase(phrase: string): DevnetAccount {
  if (!bip39.validateMnemonic(phrase)) throw new Error("no recovery phrase: a word or the order is wrong");
  const node = bip32.fromSeed(bip39.mnemonicToSeedSync(phrase)).derivePath("m/44'/0'/0'/0'");
  return accountFromKey(hex(node.privateKey!));
}

export function accountFromKey(privateKey: string): DevnetAccount {
  const bytes = Buffer.from(privateKey, "hex");
  const root = bip32.fromSeed(bytes);
  return {
    address: payments.p2pkh({ pubkey: ECPair.fromPrivateKey(bytes).publicKey }).address!,
    privateKey,
    chatKeys: Array.from({ length: 12 }, (_, i) => hex(root.derivePath(`m/33'/0'/0'/${i + 1}'`).publicKey)),
  };
}

/** Signs a request to a proxy, for tests that call the proxies directly. */
export function signRequest({ address, privateKey }: DevnetAccount, scope = "halvoraproxy") {
  const nonce = `date=${new Date().toISOString()},exp=360,s=${Buffer.from(scope).toString("hex")}`;
  const key = ECPair.fromPrivateKey(Buffer.from(privateKey, "hex"));
  return { nonce, signature: hex(key.sign(crypto.sha256(nonce))), pubkey: hex(key.publicKey), address, v: 1 };
}
