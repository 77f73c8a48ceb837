import { cmac, ctr } from "@noble/ciphers/aes.js";
import { concatBytes, equalBytes } from "@noble/ciphers/utils.js";

const BLOCK = 16;
/** RFC 5297 allows this many strings before the text. */
const MAX_STRINGS = 126;

/**
 * AES-SIV (RFC 5297) under one 32-byte key, with nothing but empty associated strings before the text. What those strings
 * give depends on the key alone and takes most of the time, so it is computed once.
 */
export class AesSiv {
  readonly #macKey: Uint8Array;
  readonly #ctrKey: Uint8Array;
  readonly #prefixes = new Map<number, Uint8Array>();

  constructor(key: Uint8Array) {
    this.#macKey = key.slice(0, BLOCK);
    this.#ctrKey = key.slice(BLOCK);
  }

  /** The synthetic initialisation vector (16 bytes), then the ciphertext. */
  seal(text: Uint8Array, emptyStrings: number): Uint8Array {
    const iv = this.#vector(text, emptyStrings);
    return concatBytes(iv, this.#crypt(iv, text));
  }

  /** Throws when the key, the number of empty strings or the text is not the one that was sealed. */
  open(sealed: Uint8Array, emptyStrings: number): Uint8Array {
    if (sealed.length < BLOCK) throw new Error("AES-SIV: ciphertext is truncated");
    const iv = sealed.subarray(0, BLOCK);
    const text = this.#crypt(iv, sealed.subarray(BLOCK));
    if (!equalBytes(iv, this.#vector(text, emptyStrings))) throw new Error("AES-SIV: ciphertext verification failure!");
    return text;
  }

  #crypt(iv: Uint8Array, text: Uint8Array): Uint8Array {
    if (!text.length) return text;
    const counter = iv.slice();
    counter[8] &= 0x7f;
    counter[12] &= 0x7f;
    return ctr(this.#ctrKey, counter).encrypt(text);
  }

  /** The function S2V of the standard. */
  #vector(text: Uint8Array, emptyStrings: number): Uint8Array {
    const prefix = this.#prefix(emptyStrings);
    if (text.length < BLOCK) {
      const padded = new Uint8Array(BLOCK);
      padded.set(text);
      padded[text.length] = 0x80;
      return cmac(xor(double(prefix), padded), this.#macKey);
    }
    const mixed = text.slice();
    mixed.set(xor(prefix, text.subarray(text.length - BLOCK)), text.length - BLOCK);
    return cmac(mixed, this.#macKey);
  }

  #prefix(emptyStrings: number): Uint8Array {
    let prefix = this.#prefixes.get(emptyStrings);
    if (prefix) return prefix;
    if (emptyStrings > MAX_STRINGS) throw new Error("AES-SIV: too many associated strings");
    prefix = cmac(new Uint8Array(BLOCK), this.#macKey);
    const empty = emptyStrings ? cmac(new Uint8Array(), this.#macKey) : prefix;
    for (let i = 0; i < emptyStrings; i++) prefix = xor(double(prefix), empty);
    this.#prefixes.set(emptyStrings, prefix);
    return prefix;
  }
}

/** Doubling in the field of 2^128 elements that CMAC works in. */
function double(block: Uint8Array): Uint8Array {
  const result = new Uint8Array(BLOCK);
  for (let i = 0; i < BLOCK; i++) result[i] = (block[i] << 1) | ((block[i + 1] ?? 0) >> 7);
  if (block[0] & 0x80) result[BLOCK - 1] ^= 0x87;
  return result;
}

const xor = (a: Uint8Array, b: Uint8Array) => a.map((byte, i) => byte ^ b[i]);
