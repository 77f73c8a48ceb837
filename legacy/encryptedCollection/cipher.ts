/** Encrypts the texts of a collection with secrets that its author can derive again. */
import { settings } from "#shared/config/settings";
import { decryptText, encryptText, importKeyText, deriveKeyHex, type Encodings } from "../corvel/cryptography/aes";

/** Only the first 32 of these bytes are used as the key. */
const KEY_BYTES = 128;

const deriveKey = async (secret: string) =>
  importKeyText(await deriveKeyHex(secret, settings.contentSalt, 64, KEY_BYTES));

export async function encrypt(text: string, secret: string, encodings?: Encodings): Promise<string> {
  if (!text || !secret) throw "data";
  return encryptText(text, await deriveKey(secret), encodings);
}

export async function decrypt(text: string, secret: string, encodings?: Encodings): Promise<string> {
  if (!text || !secret) throw "data";
  if (!globalThis.crypto?.subtle) throw "crypto.subtle";
  return decryptText(text, await deriveKey(secret), encodings);
}
