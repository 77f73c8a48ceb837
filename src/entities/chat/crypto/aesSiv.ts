import { cmac, ctr } from "@noble/ciphers/aes.js";
import { concatBytes, equalBytes } from "@noble/ciphers/utils.js";

const BLOCK = 16;
/** RFC 5297 allows this many associated strings. */
const MAX_STRINGS = 126;

/**
 * AES-SIV (RFC 5297) with one 32-byte key. All associated strings are empty, so only their number counts. Their part of
 * the computation depends on the key alone and takes most of the time, so it is cached.
 */
export class AesSiv {
  readonly #macKey: Uint8Array;
  readonly #ctrKey: Uint8Array;
  /** By number of empty strings. */
  readonly #prefixes = new Map<number, Uint8Array>();

  constructor(key: Uint8Array) {
    this.#macKey = key.slice(0, BLOCK);
    this.#ctrKey = key.slice(BLOCK);
  }

  /** Returns the synthetic initialisation vector (16 bytes), then the ciphertext. */
  encrypt(plaintext: Uint8Array, emptyStrings: number): Uint8Array {
    const iv = this.#syntheticIv(plaintext, emptyStrings);
    return concatBytes(iv, this.#applyCtr(iv, plaintext));
  }

  /** Throws when the key or the number of empty strings differs, or the data was changed. */
  decrypt(data: Uint8Array, emptyStrings: number): Uint8Array {
    if (data.length < BLOCK) throw new Error("AES-SIV: ciphertext is truncated");
    const iv = data.subarray(0, BLOCK);
    const plaintext = this.#applyCtr(iv, data.subarray(BLOCK));
    if (!equalBytes(iv, this.#syntheticIv(plaintext, emptyStrings)))
      throw new Error("AES-SIV: ciphertext verification failure!");
    return plaintext;
  }

  /** Encrypts and decrypts. */
  #applyCtr(iv: Uint8Array, data: Uint8Array): Uint8Array {
    if (!data.length) return data;
    const counter = iv.slice();
    counter[8] &= 0x7f;
    counter[12] &= 0x7f;
    return ctr(this.#ctrKey, counter).encrypt(data);
  }

  /** The function S2V of the standard. */
  #syntheticIv(plaintext: Uint8Array, emptyStrings: number): Uint8Array {
    const prefix = this.#prefix(emptyStrings);
    if (plaintext.length < BLOCK) {
      const padded = new Uint8Array(BLOCK);
      padded.set(plaintext);
      padded[plaintext.length] = 0x80;
      return cmac(xor(double(prefix), padded), this.#macKey);
    }
    const mixed = plaintext.slice();
    mixed.set(xor(prefix, plaintext.subarray(plaintext.length - BLOCK)), plaintext.length - BLOCK);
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
