/** Encrypts a message for several recipients: with a random AES key, which is encrypted with each recipient's RSA key. */
import { decryptText, encryptText, keyForAes } from "./aes";
import { toHex } from "./encodings";
import { importKey, rsaDecrypt, rsaEncrypt } from "./rsa";

export interface Recipient {
  key: CryptoKey | string;
  user: unknown;
}

export interface SharedMessage {
  keys: { key: string; user: unknown }[];
  message: string;
}

export const randomKeyText = (bits = 256): string => toHex(crypto.getRandomValues(new Uint8Array(bits / 8)));

export async function encryptFor(
  recipients: readonly Recipient[],
  message: string,
  keyText = randomKeyText(),
): Promise<SharedMessage> {
  const wrap = async ({ key, user }: Recipient) => ({
    key: await rsaEncrypt(typeof key === "string" ? await importKey(key, "public") : key, keyText),
    user,
  });
  const keys = await Promise.all(recipients.map(wrap));
  return { keys, message: await encryptText(message, await keyForAes(keyText)) };
}

export async function decryptWith(key: CryptoKey | string, wrappedKey: string, message: string): Promise<string> {
  const keyText = await rsaDecrypt(typeof key === "string" ? await importKey(key, "private") : key, wrappedKey);
  return decryptText(message, await keyForAes(keyText));
}
