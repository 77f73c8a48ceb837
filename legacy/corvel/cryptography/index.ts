/**
 * The older client's ciphers. Every operation answers by its callback, once; an empty answer means that it failed, for
 * which the console has the reason. Calls work without their object.
 */
import { settings } from "#shared/config/settings";
import type { Platform } from "../platform";
import { decipher, encipher, keyForAes, keyFromString, type Encodings } from "./aes";
import { toHex } from "./encodings";
import { decryptWith, encryptFor, randomKeyText, type Reader, type SharedMessage } from "./messages";
import * as rsa from "./rsa";

type Answer<T> = (result: T) => void;

function answer<T, F>(work: Promise<T>, done: Answer<T | F> | undefined, otherwise: F): void {
  const failed = (error: unknown) => {
    console.warn("[cryptography]", error);
    return otherwise;
  };
  void work.catch(failed).then((result) => done?.(result));
}

interface KeyPairTexts {
  private?: string;
  privateEncrypted?: string;
}

type Texts = Record<string, string | null | undefined>;

export class Cryptography {
  readonly #platform: Platform;
  /** The signed-in user's private key, hexadecimal. */
  #userKey = "";
  /** The host has no ciphers. */
  disabled = false;
  /** For the chat layer. A page that uses it sets them. */
  currentRsaKeys: rsa.RsaKeys | null = null;

  constructor(platform: Platform) {
    this.#platform = platform;
  }

  forget = (): void => {
    this.#userKey = "";
    this.currentRsaKeys = null;
  };

  /** Answers false when it is ready. */
  prepare = (done?: Answer<false | "key" | "state">): void => {
    this.disabled = !globalThis.crypto?.subtle;
    const { user } = this.#platform.app;
    user.isState((isSignedIn) => {
      const key = user.private.value;
      if (!isSignedIn) return done?.("state");
      if (!key?.length) return done?.("key");
      this.#userKey = toHex(key);
      done?.(false);
    });
  };

  readonly keys = {
    keyFromString: (text: string, bytes: number, done?: Answer<string>): void =>
      answer(keyFromString(text, bytes), done, ""),
    keyForAes: (text: string, done?: Answer<CryptoKey | "">): void => answer(keyForAes(text), done, "" as const),
  };

  readonly api = {
    random: {
      /** Hexadecimal. */
      crypto: (done?: Answer<string> | null, bits?: number): string => {
        const text = randomKeyText(bits);
        done?.(text);
        return text;
      },
    },

    rsa: {
      settings: rsa.rsaSettings,
      createKeys: (done?: Answer<rsa.RsaKeys | null>): void => answer(rsa.createKeys(), done, null),
      exportKey: (key: CryptoKey, kind: rsa.KeyKind, done?: Answer<string>): void =>
        answer(rsa.exportKey(key, kind), done, ""),
      importKey: (text: string, kind: rsa.KeyKind, done?: Answer<CryptoKey | null>): void =>
        answer(rsa.importKey(text, kind), done, null),
      exportKeys: (keys: rsa.RsaKeys, done?: Answer<Record<rsa.KeyKind, string> | null>): void => {
        const texts = [rsa.exportKey(keys.publicKey, "public"), rsa.exportKey(keys.privateKey, "private")];
        answer(
          Promise.all(texts).then(([open, secret]) => ({ public: open, private: secret })),
          done,
          null,
        );
      },
      importKeys: (texts: Record<rsa.KeyKind, string>, done?: Answer<rsa.RsaKeys | null>): void => {
        const keys = [rsa.importKey(texts.public, "public"), rsa.importKey(texts.private, "private")];
        answer(
          Promise.all(keys).then(([publicKey, privateKey]) => ({ publicKey, privateKey })),
          done,
          null,
        );
      },
      encrypt: (key: CryptoKey, text: string, done?: Answer<string>): void =>
        answer(rsa.rsaEncrypt(key, text), done, ""),
      decrypt: (key: CryptoKey, text: string, done?: Answer<string>): void =>
        answer(rsa.rsaDecrypt(key, text), done, ""),
    },

    aeswc: {
      encryption: (text: string, key: string, encodings?: Encodings | null, done?: Answer<string>): void =>
        answer(
          keyForAes(key).then((aesKey) => encipher(text, aesKey, encodings)),
          done,
          "",
        ),
      decryption: (text: string, key: string, encodings?: Encodings | null, done?: Answer<string>): void =>
        answer(
          keyForAes(key).then((aesKey) => decipher(text, aesKey, encodings)),
          done,
          "",
        ),
      pwd: {
        encryption: (text: string, encodings?: Encodings | null, done?: Answer<string>): void =>
          this.api.aeswc.encryption(text, this.#userKey, encodings, done),
        decryption: (text: string, encodings?: Encodings | null, done?: Answer<string>): void =>
          this.api.aeswc.decryption(text, this.#userKey, encodings, done),
      },
      cryptoPair: (pair: KeyPairTexts, done?: Answer<KeyPairTexts>): void => {
        if (pair.privateEncrypted) return done?.(pair);
        this.api.aeswc.pwd.encryption(pair.private ?? "", null, (text) => {
          pair.privateEncrypted = text;
          done?.(pair);
        });
      },
      uncryptoPair: (pair: KeyPairTexts, done?: Answer<KeyPairTexts>): KeyPairTexts => {
        if (pair.private) done?.(pair);
        else
          this.api.aeswc.pwd.decryption(pair.privateEncrypted ?? "", null, (text) => {
            pair.private = text;
            done?.(pair);
          });
        return pair;
      },
    },
  };

  /** With the sender among the readers, and a mark by which the right key is known. */
  async #encryptChat(readers: readonly Reader[], message: string, keyText?: string): Promise<SharedMessage> {
    if (!this.currentRsaKeys) throw new Error("no keys for the chat");
    const sender = { key: this.currentRsaKeys.publicKey, user: this.#platform.app.user.data?.id };
    return encryptFor([...readers, sender], settings.keyCheckMarker + message, keyText);
  }

  async #decryptChat(wrappedKey: string, message: string): Promise<string> {
    if (!this.currentRsaKeys) throw new Error("no keys for the chat");
    const text = await decryptWith(this.currentRsaKeys.privateKey, wrappedKey, message);
    if (!text.startsWith(settings.keyCheckMarker)) throw new Error("the check mark is missing");
    return text.slice(settings.keyCheckMarker.length);
  }

  readonly messages = {
    encryption: (
      readers: Reader[],
      message: string,
      done?: Answer<SharedMessage | undefined>,
      keyText?: string,
    ): void => answer(encryptFor(readers, message, keyText), done, undefined),
    decryption: (key: CryptoKey | string, wrappedKey: string, message: string, done?: Answer<string>): void =>
      answer(decryptWith(key, wrappedKey, message), done, ""),

    chat: {
      encryption: (
        readers: Reader[],
        message: string,
        done?: Answer<SharedMessage | undefined>,
        keyText?: string,
      ): void => answer(this.#encryptChat(readers, message, keyText), done, undefined),
      decryption: (wrappedKey: string, message: string, done?: Answer<string>): void =>
        answer(this.#decryptChat(wrappedKey, message), done, ""),

      /** All under one key. Empty texts stay as they are. */
      encryptions: (
        readers: Reader[],
        texts: Texts,
        done?: (texts?: Texts, keys?: SharedMessage["keys"]) => void,
      ): void => {
        const keyText = randomKeyText();
        let keys: SharedMessage["keys"] = [];
        const encrypted = eachText(texts, async (text) => {
          const shared = await this.#encryptChat(readers, text, keyText);
          keys = shared.keys;
          return shared.message;
        });
        answer(encrypted, (result) => (result ? done?.(result, keys) : done?.()), undefined);
      },
      decryptions: (wrappedKey: string, texts: Texts, done?: Answer<Texts>): void => {
        const open = (text: string) =>
          this.#decryptChat(wrappedKey, text).catch((error: unknown) => {
            console.warn("[cryptography]", error);
            return "";
          });
        answer(eachText(texts, open), done, {});
      },
    },
  };
}

async function eachText(texts: Texts, change: (text: string) => Promise<string>): Promise<Texts> {
  const changed = Object.entries(texts).map(async ([name, text]) => [name, text ? await change(text) : text]);
  return Object.fromEntries(await Promise.all(changed));
}
