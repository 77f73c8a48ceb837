/** RSA-OAEP. Keys and texts are Base64, also the texts before encryption. */
import { fromBase64, toBase64 } from "./encodings";

export type KeyKind = "public" | "private";

export interface RsaKeys {
  publicKey: CryptoKey;
  privateKey: CryptoKey;
}

export const rsaSettings = { name: "RSA-OAEP", length: 4096, hashL: "256" };

const algorithm = () => ({ name: rsaSettings.name, hash: `SHA-${rsaSettings.hashL}` });
const KEY_FORMATS = { public: "spki", private: "pkcs8" } as const;
const KEY_USAGES: Record<KeyKind, KeyUsage> = { public: "encrypt", private: "decrypt" };

export function createKeys(): Promise<RsaKeys> {
  const size = { modulusLength: rsaSettings.length, publicExponent: new Uint8Array([1, 0, 1]) };
  return crypto.subtle.generateKey({ ...algorithm(), ...size }, true, ["encrypt", "decrypt"]);
}

export const exportKey = async (key: CryptoKey, kind: KeyKind): Promise<string> =>
  toBase64(await crypto.subtle.exportKey(KEY_FORMATS[kind], key));

export const importKey = (text: string, kind: KeyKind): Promise<CryptoKey> =>
  crypto.subtle.importKey(KEY_FORMATS[kind], fromBase64(text), algorithm(), true, [KEY_USAGES[kind]]);

export const rsaEncrypt = async (key: CryptoKey, text: string): Promise<string> =>
  toBase64(await crypto.subtle.encrypt({ name: rsaSettings.name }, key, fromBase64(text)));

export const rsaDecrypt = async (key: CryptoKey, text: string): Promise<string> =>
  toBase64(await crypto.subtle.decrypt({ name: rsaSettings.name }, key, fromBase64(text)));
