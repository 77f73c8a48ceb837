/** AES-CBC with a key from a text. The fixed IV and the single PBKDF2 round are weak, but stored data depends on them. */
import { settings } from "#shared/config/settings";
import { bytesOf, textOf, toHex, type Encoding } from "./encodings";

export interface Encodings {
  /** Of the plain text. */
  charsetEnc?: Encoding;
  /** Of the encrypted text. */
  charsetDec?: Encoding;
}

const KEY_TEXT_BYTES = 16;

/** PBKDF2. Returns `bytes` bytes in hex. */
export async function deriveKeyHex(text: string, salt: string, iterations: number, bytes: number): Promise<string> {
  const password = await crypto.subtle.importKey("raw", bytesOf(text, "utf8"), "PBKDF2", false, ["deriveBits"]);
  const derivation = { name: "PBKDF2", hash: "SHA-256", iterations, salt: bytesOf(salt, "utf8") };
  return toHex(await crypto.subtle.deriveBits(derivation, password, bytes * 8));
}

/** Uses the first 32 characters themselves as key bytes, even if they are hex digits. */
export const importKeyText = (text: string): Promise<CryptoKey> =>
  crypto.subtle.importKey("raw", bytesOf(text, "utf8").slice(0, 32), "AES-CBC", false, ["encrypt", "decrypt"]);

export const keyFromString = (text: string, bytes: number): Promise<string> =>
  deriveKeyHex(text, settings.keyTextSalt, 1, bytes);

export const keyForAes = async (text: string): Promise<CryptoKey> =>
  importKeyText(await keyFromString(text, KEY_TEXT_BYTES));

const algorithm = () => ({ name: "AES-CBC", iv: Uint8Array.from(settings.fileCipherIv) });

export async function encryptText(text: string, key: CryptoKey, encodings?: Encodings | null): Promise<string> {
  const { charsetEnc = "utf8", charsetDec = "hex" } = encodings ?? {};
  return textOf(await crypto.subtle.encrypt(algorithm(), key, bytesOf(text, charsetEnc)), charsetDec);
}

/** Rejects for most wrong keys. For about one in 256 the padding looks valid, and the result is garbage. */
export async function decryptText(text: string, key: CryptoKey, encodings?: Encodings | null): Promise<string> {
  const { charsetEnc = "utf8", charsetDec = "hex" } = encodings ?? {};
  return textOf(await crypto.subtle.decrypt(algorithm(), key, bytesOf(text, charsetDec)), charsetEnc);
}
