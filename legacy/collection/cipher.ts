/** Texts of a collection, under secrets that its author can always make again. */
import { settings } from "#shared/config/settings";
import { decryptText, encryptText, importKeyText, deriveKeyHex, type Encodings } from "../corvel/cryptography/aes";

/** The first 32 of the bytes that are asked for serve as the key. */
const KEY_BYTES = 128;

const keyOf = async (secret: string) => importKeyText(await deriveKeyHex(secret, settings.contentSalt, 64, KEY_BYTES));

export async function encrypt(text: string, secret: string, encodings?: Encodings): Promise<string> {
  if (!text || !secret) throw "data";
  return encryptText(text, await keyOf(secret), encodings);
}

export async function decrypt(text: string, secret: string, encodings?: Encodings): Promise<string> {
  if (!text || !secret) throw "data";
  if (!globalThis.crypto?.subtle) throw "crypto.subtle";
  return decryptText(text, await keyOf(secret), encodings);
}
