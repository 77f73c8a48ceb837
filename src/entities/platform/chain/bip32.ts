/** Trees of keys by BIP32, written with the versions of the platform's chain. */
import { hmac } from "@noble/hashes/hmac.js";
import { sha512 } from "@noble/hashes/sha2.js";
import { utf8ToBytes } from "@noble/hashes/utils.js";
import { base58check } from "./address";
import { expectBytes, expectUint32, isUint32 } from "./checks";
import { hash160 } from "./crypto";
import * as ecc from "./ecc";
import { KeyPair, type Keys } from "./keyPair";
import { networks, type Network } from "./networks";

const HARDENED = 0x80000000;
const PATH = /^(m\/)?(\d+'?\/)*\d+'?$/;

interface TreePosition {
  depth: number;
  index: number;
  parentFingerprint: number;
}
const MASTER: TreePosition = { depth: 0, index: 0, parentFingerprint: 0 };

class BIP32 extends KeyPair {
  readonly chainCode: Uint8Array;
  readonly depth: number;
  readonly index: number;
  readonly parentFingerprint: number;

  constructor(keys: Keys, chainCode: Uint8Array, network: Network, position: TreePosition) {
    super(keys, { network });
    this.chainCode = chainCode;
    this.depth = position.depth;
    this.index = position.index;
    this.parentFingerprint = position.parentFingerprint;
  }

  get identifier(): Uint8Array {
    return hash160(this.publicKey);
  }

  get fingerprint(): Uint8Array {
    return this.identifier.slice(0, 4);
  }

  isNeutered(): boolean {
    return !this.privateKey;
  }

  /** The same node without its private key. */
  neutered(): BIP32 {
    return new BIP32({ publicKey: this.publicKey }, this.chainCode, this.network, this);
  }

  toBase58(): string {
    if (this.depth > 255) throw new RangeError("A depth above 255 cannot be written");
    const bytes = new Uint8Array(78);
    const view = new DataView(bytes.buffer);
    view.setUint32(0, this.privateKey ? this.network.bip32.private : this.network.bip32.public);
    view.setUint8(4, this.depth);
    view.setUint32(5, this.parentFingerprint);
    view.setUint32(9, this.index);
    bytes.set(this.chainCode, 13);
    if (this.privateKey) bytes.set(this.privateKey, 46);
    else bytes.set(this.publicKey, 45);
    return base58check.encode(bytes);
  }

  derive(index: number): BIP32 {
    expectUint32(index, "index");
    const isHardened = index >= HARDENED;
    if (isHardened && !this.privateKey) throw new TypeError("Missing private key for hardened child key");

    const data = new Uint8Array(37);
    if (isHardened) data.set(this.privateKey!, 1);
    else data.set(this.publicKey);
    new DataView(data.buffer).setUint32(33, index);
    const digest = hmac(sha512, this.chainCode, data);

    // if the digest is no valid key (1 in 2^127), the next index is used
    const keys = this.#addToKey(digest.slice(0, 32));
    if (!keys) return this.derive(index + 1);
    const parentFingerprint = new DataView(this.fingerprint.buffer).getUint32(0);
    return new BIP32(keys, digest.slice(32), this.network, { depth: this.depth + 1, index, parentFingerprint });
  }

  #addToKey(tweak: Uint8Array): Keys | null {
    if (!ecc.isPrivate(tweak) && tweak.some(Boolean)) return null;
    if (this.privateKey) {
      const privateKey = ecc.privateAdd(this.privateKey, tweak);
      return privateKey && { privateKey };
    }
    const publicKey = ecc.pointAddScalar(this.publicKey, tweak);
    return publicKey && { publicKey };
  }

  deriveHardened(index: number): BIP32 {
    if (!isUint32(index) || index >= HARDENED) throw new TypeError("Expected an unsigned 31-bit integer for index");
    return this.derive(index + HARDENED);
  }

  derivePath(path: string): BIP32 {
    if (typeof path !== "string" || !PATH.test(path)) throw new TypeError("Expected a path such as m/44'/0'/0'");
    const steps = path.split("/");
    if (steps[0] === "m") {
      if (this.parentFingerprint) throw new TypeError("Expected master, got child");
      steps.shift();
    }
    return steps.reduce<BIP32>((node, step) => {
      const index = parseInt(step, 10);
      return step.endsWith("'") ? node.deriveHardened(index) : node.derive(index);
    }, this);
  }
}

export type { BIP32 };

function checkNetwork(network: Network): void {
  const isByte = isUint32(network?.wif) && network.wif < 256;
  if (!isByte || !isUint32(network.bip32?.public) || !isUint32(network.bip32?.private))
    throw new TypeError("Expected a network with wif and bip32 versions");
}

/** The master node of a seed of 16 to 64 bytes. */
export function fromSeed(seed: Uint8Array, network: Network = networks.bitcoin): BIP32 {
  expectBytes(seed, "seed");
  if (seed.length < 16) throw new TypeError("Seed should be at least 128 bits");
  if (seed.length > 64) throw new TypeError("Seed should be at most 512 bits");
  const digest = hmac(sha512, utf8ToBytes("Bitcoin seed"), seed);
  return fromPrivateKey(digest.slice(0, 32), digest.slice(32), network);
}

export function fromPrivateKey(
  privateKey: Uint8Array,
  chainCode: Uint8Array,
  network: Network = networks.bitcoin,
  position = MASTER,
): BIP32 {
  expectBytes(privateKey, "private key", 32);
  expectBytes(chainCode, "chain code", 32);
  checkNetwork(network);
  if (!ecc.isPrivate(privateKey)) throw new TypeError("Private key not in range [1, n)");
  return new BIP32({ privateKey }, chainCode, network, position);
}

export function fromPublicKey(
  publicKey: Uint8Array,
  chainCode: Uint8Array,
  network: Network = networks.bitcoin,
  position = MASTER,
): BIP32 {
  expectBytes(publicKey, "public key", 33);
  expectBytes(chainCode, "chain code", 32);
  checkNetwork(network);
  if (!ecc.isPoint(publicKey)) throw new TypeError("Point is not on the curve");
  return new BIP32({ publicKey }, chainCode, network, position);
}

export function fromBase58(text: string, network: Network = networks.bitcoin): BIP32 {
  checkNetwork(network);
  const bytes = base58check.decode(text);
  if (bytes.length !== 78) throw new TypeError("Invalid buffer length");
  const view = new DataView(bytes.buffer, bytes.byteOffset);
  const version = view.getUint32(0);
  if (version !== network.bip32.private && version !== network.bip32.public)
    throw new TypeError("Invalid network version");

  const position: TreePosition = { depth: bytes[4], parentFingerprint: view.getUint32(5), index: view.getUint32(9) };
  if (position.depth === 0 && position.parentFingerprint !== 0) throw new TypeError("Invalid parent fingerprint");
  if (position.depth === 0 && position.index !== 0) throw new TypeError("Invalid index");

  const chainCode = bytes.slice(13, 45);
  if (version === network.bip32.public) return fromPublicKey(bytes.slice(45), chainCode, network, position);
  if (bytes[45] !== 0) throw new TypeError("Invalid private key");
  return fromPrivateKey(bytes.slice(46), chainCode, network, position);
}
