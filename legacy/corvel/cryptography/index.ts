/**
 * The encryption functions of the older client. Each calls back once. On an error, which is logged, the result is empty. All
 * functions also work when they are called without their object.
 */
import { settings } from "#shared/config/settings";
import type { Platform } from "../platform";
import { decryptText, encryptText, keyForAes, keyFromString, type Encodings } from "./aes";
import { toHex } from "./encodings";
import { decryptWith, encryptFor, randomKeyText, type Recipient, type SharedMessage } from "./messages";
import * as rsa from "./rsa";

type Callback<T> = (result: T) => void;

function callBackWith<T, F>(promise: Promise<T>, done: Callback<T | F> | undefined, fallback: F): void {
  const onError = (error: unknown) => {
    console.warn("[cryptography]", error);
    return fallback;
  };
  void promise.catch(onError).then((result) => done?.(result));
}

interface KeyPairTexts {
  private?: string;
  privateEncrypted?: string;
}

type Texts = Record<string, string | null | undefined>;

export class Cryptography {
  readonly #platform: Platform;
  /** The signed-in user's private key in hex. */
  #userKey = "";
  /** Whether the browser lacks the Web Crypto API. */
  disabled = false;
  /** The key pair for chat messages, set by the page. */
  currentRsaKeys: rsa.RsaKeys | null = null;

  constructor(platform: Platform) {
    this.#platform = platform;
  }

  forget = (): void => {
    this.#userKey = "";
    this.currentRsaKeys = null;
  };

  /** Calls back with false when the user's key is ready, else with what is missing. */
  prepare = (done?: Callback<false | "key" | "state">): void => {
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
    keyFromString: (text: string, bytes: number, done?: Callback<string>): void =>
      callBackWith(keyFromString(text, bytes), done, ""),
    keyForAes: (text: string, done?: Callback<CryptoKey | "">): void =>
      callBackWith(keyForAes(text), done, "" as const),
  };

  readonly api = {
    random: {
      /** In hex. */
      crypto: (done?: Callback<string> | null, bits?: number): string => {
        const text = randomKeyText(bits);
        done?.(text);
        return text;
      },
    },

    rsa: {
      settings: rsa.rsaSettings,
      createKeys: (done?: Callback<rsa.RsaKeys | null>): void => callBackWith(rsa.createKeys(), done, null),
      exportKey: (key: CryptoKey, kind: rsa.KeyKind, done?: Callback<string>): void =>
        callBackWith(rsa.exportKey(key, kind), done, ""),
      importKey: (text: string, kind: rsa.KeyKind, done?: Callback<CryptoKey | null>): void =>
        callBackWith(rsa.importKey(text, kind), done, null),
      exportKeys: (keys: rsa.RsaKeys, done?: Callback<Record<rsa.KeyKind, string> | null>): void => {
        const texts = [rsa.exportKey(keys.publicKey, "public"), rsa.exportKey(keys.privateKey, "private")];
        callBackWith(
          Promise.all(texts).then(([publicKey, privateKey]) => ({ public: publicKey, private: privateKey })),
          done,
          null,
        );
      },
      importKeys: (texts: Record<rsa.KeyKind, string>, done?: Callback<rsa.RsaKeys | null>): void => {
        const keys = [rsa.importKey(texts.public, "public"), rsa.importKey(texts.private, "private")];
        callBackWith(
          Promise.all(keys).then(([publicKey, privateKey]) => ({ publicKey, privateKey })),
          done,
          null,
        );
      },
      encrypt: (key: CryptoKey, text: string, done?: Callback<string>): void =>
        callBackWith(rsa.rsaEncrypt(key, text), done, ""),
      decrypt: (key: CryptoKey, text: string, done?: Callback<string>): void =>
        callBackWith(rsa.rsaDecrypt(key, text), done, ""),
    },

    aeswc: {
      encryption: (text: string, key: string, encodings?: Encodings | null, done?: Callback<string>): void =>
        callBackWith(
          keyForAes(key).then((aesKey) => encryptText(text, aesKey, encodings)),
          done,
          "",
        ),
      decryption: (text: string, key: string, encodings?: Encodings | null, done?: Callback<string>): void =>
        callBackWith(
          keyForAes(key).then((aesKey) => decryptText(text, aesKey, encodings)),
          done,
          "",
        ),
      pwd: {
        encryption: (text: string, encodings?: Encodings | null, done?: Callback<string>): void =>
          this.api.aeswc.encryption(text, this.#userKey, encodings, done),
        decryption: (text: string, encodings?: Encodings | null, done?: Callback<string>): void =>
          this.api.aeswc.decryption(text, this.#userKey, encodings, done),
      },
      cryptoPair: (pair: KeyPairTexts, done?: Callback<KeyPairTexts>): void => {
        if (pair.privateEncrypted) return done?.(pair);
        this.api.aeswc.pwd.encryption(pair.private ?? "", null, (text) => {
          pair.privateEncrypted = text;
          done?.(pair);
        });
      },
      uncryptoPair: (pair: KeyPairTexts, done?: Callback<KeyPairTexts>): KeyPairTexts => {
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

  /** The sender is added to the recipients. A marker at the start of the text shows later whether the key was right. */
  async #encryptChat(recipients: readonly Recipient[], message: string, keyText?: string): Promise<SharedMessage> {
    if (!this.currentRsaKeys) throw new Error("no keys for the chat");
    const sender = { key: this.currentRsaKeys.publicKey, user: this.#platform.app.user.data?.id };
    return encryptFor([...recipients, sender], settings.keyCheckMarker + message, keyText);
  }

  async #decryptChat(wrappedKey: string, message: string): Promise<string> {
    if (!this.currentRsaKeys) throw new Error("no keys for the chat");
    const text = await decryptWith(this.currentRsaKeys.privateKey, wrappedKey, message);
    if (!text.startsWith(settings.keyCheckMarker)) throw new Error("the marker is missing");
    return text.slice(settings.keyCheckMarker.length);
  }

  readonly messages = {
    encryption: (
      recipients: Recipient[],
      message: string,
      done?: Callback<SharedMessage | undefined>,
      keyText?: string,
    ): void => callBackWith(encryptFor(recipients, message, keyText), done, undefined),
    decryption: (key: CryptoKey | string, wrappedKey: string, message: string, done?: Callback<string>): void =>
      callBackWith(decryptWith(key, wrappedKey, message), done, ""),

    chat: {
      encryption: (
        recipients: Recipient[],
        message: string,
        done?: Callback<SharedMessage | undefined>,
        keyText?: string,
      ): void => callBackWith(this.#encryptChat(recipients, message, keyText), done, undefined),
      decryption: (wrappedKey: string, message: string, done?: Callback<string>): void =>
        callBackWith(this.#decryptChat(wrappedKey, message), done, ""),

      /** Encrypts all texts with the same key. Empty ones stay empty. */
      encryptions: (
        recipients: Recipient[],
        texts: Texts,
        done?: (texts?: Texts, keys?: SharedMessage["keys"]) => void,
      ): void => {
        const keyText = randomKeyText();
        let keys: SharedMessage["keys"] = [];
        const encrypted = eachText(texts, async (text) => {
          const shared = await this.#encryptChat(recipients, text, keyText);
          keys = shared.keys;
          return shared.message;
        });
        callBackWith(encrypted, (result) => (result ? done?.(result, keys) : done?.()), undefined);
      },
      decryptions: (wrappedKey: string, texts: Texts, done?: Callback<Texts>): void => {
        const decrypt = (text: string) =>
          this.#decryptChat(wrappedKey, text).catch((error: unknown) => {
            console.warn("[cryptography]", error);
            return "";
          });
        callBackWith(eachText(texts, decrypt), done, {});
      },
    },
  };
}

async function eachText(texts: Texts, change: (text: string) => Promise<string>): Promise<Texts> {
  const changed = Object.entries(texts).map(async ([name, text]) => [name, text ? await change(text) : text]);
  return Object.fromEntries(await Promise.all(changed));
}
