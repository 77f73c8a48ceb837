/** Texts enciphered under other texts. Stored ones depend on the fixed start value and the single round of the key. */
import { settings } from "#shared/config/settings";
import { bytesOf, textOf, toHex, type Encoding } from "./encodings";

export interface Encodings {
  charsetEnc?: Encoding;
  charsetDec?: Encoding;
}

const KEY_TEXT_BYTES = 16;

/** As hexadecimal text. */
export async function stretch(text: string, salt: string, iterations: number, bytes: number): Promise<string> {
  const password = await crypto.subtle.importKey("raw", bytesOf(text, "utf8"), "PBKDF2", false, ["deriveBits"]);
  const derivation = { name: "PBKDF2", hash: "SHA-256", iterations, salt: bytesOf(salt, "utf8") };
  return toHex(await crypto.subtle.deriveBits(derivation, password, bytes * 8));
}

/** Takes 32 characters for the key's bytes, not what their digits say. */
export const keyFromDigits = (digits: string): Promise<CryptoKey> =>
  crypto.subtle.importKey("raw", bytesOf(digits, "utf8").slice(0, 32), "AES-CBC", false, ["encrypt", "decrypt"]);

export const keyFromString = (text: string, bytes: number): Promise<string> =>
  stretch(text, settings.keyTextSalt, 1, bytes);

export const keyForAes = async (text: string): Promise<CryptoKey> =>
  keyFromDigits(await keyFromString(text, KEY_TEXT_BYTES));

const cipher = () => ({ name: "AES-CBC", iv: Uint8Array.from(settings.fileCipherIv) });

export async function encipher(text: string, key: CryptoKey, encodings?: Encodings | null): Promise<string> {
  const { charsetEnc = "utf8", charsetDec = "hex" } = encodings ?? {};
  return textOf(await crypto.subtle.encrypt(cipher(), key, bytesOf(text, charsetEnc)), charsetDec);
}

/** Fails with most wrong keys; one in 300 gives garbage. */
export async function decipher(text: string, key: CryptoKey, encodings?: Encodings | null): Promise<string> {
  const { charsetEnc = "utf8", charsetDec = "hex" } = encodings ?? {};
  return textOf(await crypto.subtle.decrypt(cipher(), key, bytesOf(text, charsetDec)), charsetEnc);
}
