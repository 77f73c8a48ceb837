/** One message for several readers: under a random key, which is wrapped for each with that reader's RSA key. */
import { decipher, encipher, keyForAes } from "./aes";
import { toHex } from "./encodings";
import { importKey, rsaDecrypt, rsaEncrypt } from "./rsa";

export interface Reader {
  key: CryptoKey | string;
  user: unknown;
}

export interface SharedMessage {
  keys: { key: string; user: unknown }[];
  message: string;
}

export const randomKeyText = (bits = 256): string => toHex(crypto.getRandomValues(new Uint8Array(bits / 8)));

export async function encryptFor(
  readers: readonly Reader[],
  message: string,
  keyText = randomKeyText(),
): Promise<SharedMessage> {
  const wrap = async ({ key, user }: Reader) => ({
    key: await rsaEncrypt(typeof key === "string" ? await importKey(key, "public") : key, keyText),
    user,
  });
  const keys = await Promise.all(readers.map(wrap));
  return { keys, message: await encipher(message, await keyForAes(keyText)) };
}

export async function decryptWith(key: CryptoKey | string, wrappedKey: string, message: string): Promise<string> {
  const keyText = await rsaDecrypt(typeof key === "string" ? await importKey(key, "private") : key, wrappedKey);
  return decipher(message, await keyForAes(keyText));
}
