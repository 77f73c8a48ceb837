/** secp256k1 key pairs of the platform's chain. */
import { randomBytes } from "@noble/hashes/utils.js";
import { expectBytes } from "./checks";
import * as ecc from "./ecc";
import { networks, type Network } from "./networks";
import { decodeWif, encodeWif } from "./wif";

export interface KeyPairOptions {
  /** Whether the public key has 33 bytes (the default) or 65. */
  compressed?: boolean;
  network?: Network;
}

/**
 * One of the two is enough. The constructor does not check this; the factory functions below do so
 * by passing exactly one.
 */
export interface Keys {
  privateKey?: Uint8Array;
  publicKey?: Uint8Array;
}

export class KeyPair {
  // private fields keep the key out of logs and of JSON
  readonly #privateKey: Uint8Array | undefined;
  /**
   * Given at construction or derived from the private key on the first read of `publicKey`, then
   * kept.
   */
  #publicKey: Uint8Array | undefined;
  readonly compressed: boolean;
  readonly network: Network;
  /**
   * The default for the second argument of `sign`; it can be changed after construction.
   */
  lowR = false;

  constructor(keys: Keys, options: KeyPairOptions = {}) {
    this.#privateKey = keys.privateKey;
    this.compressed = options.compressed ?? true;
    this.network = options.network ?? networks.bitcoin;
    // Checks the point and converts it to the chosen form, so a 65-byte key is stored with 33
    // bytes unless `compressed` is false.
    this.#publicKey = keys.publicKey && ecc.pointCompress(keys.publicKey, this.compressed);
  }

  /**
   * Undefined for a pair made from a public key. The array is the stored one, not a copy, so
   * callers must not change it.
   */
  get privateKey(): Uint8Array | undefined {
    return this.#privateKey;
  }

  get publicKey(): Uint8Array {
    return (this.#publicKey ??= ecc.pointFromScalar(this.#privateKey!, this.compressed));
  }

  toWIF(): string {
    if (!this.#privateKey) throw new TypeError("Missing private key");
    // The text carries the network's version and the compression flag, from which `fromWIF`
    // restores an equal pair.
    return encodeWif({ version: this.network.wif, privateKey: this.#privateKey, compressed: this.compressed });
  }

  /** 64 bytes, r then s. */
  sign(hash: Uint8Array, lowR = this.lowR): Uint8Array {
    // A pair without a private key can only verify.
    if (!this.#privateKey) throw new Error("Missing private key");
    return lowR ? ecc.signLowR(hash, this.#privateKey) : ecc.sign(hash, this.#privateKey);
  }

  verify(hash: Uint8Array, signature: Uint8Array): boolean {
    // Not strict, so a signature with the higher s is accepted too.
    return ecc.verify(hash, this.publicKey, signature);
  }
}

export function fromPrivateKey(privateKey: Uint8Array, options?: KeyPairOptions): KeyPair {
  // The length comes first so that its error can name the size; `isPrivate` then refuses 0 and
  // values from the curve order upwards.
  expectBytes(privateKey, "private key", 32);
  if (!ecc.isPrivate(privateKey)) throw new TypeError("Private key not in range [1, n)");
  return new KeyPair({ privateKey }, options);
}

export function fromPublicKey(publicKey: Uint8Array, options?: KeyPairOptions): KeyPair {
  if (!ecc.isPoint(publicKey)) throw new TypeError("Expected Point");
  return new KeyPair({ publicKey }, options);
}

export function fromWIF(text: string, network: Network = networks.bitcoin): KeyPair {
  const { version, privateKey, compressed } = decodeWif(text);
  // A key of another network is refused, not converted. The compression flag comes from the text,
  // since it decides which public key and address result.
  if (version !== network.wif) throw new Error("Invalid network version");
  return fromPrivateKey(privateKey, { compressed, network });
}

export function makeRandom(options: KeyPairOptions & { rng?: (size: number) => Uint8Array } = {}): KeyPair {
  const random = options.rng ?? randomBytes;
  let privateKey: Uint8Array;
  // Draws again when the bytes are 0 or not below the curve order, instead of reducing them, which
  // would favour some keys. A source that returns a wrong length ends the loop with an error.
  do {
    privateKey = random(32);
    expectBytes(privateKey, "random source", 32);
  } while (!ecc.isPrivate(privateKey));
  return fromPrivateKey(privateKey, options);
}
