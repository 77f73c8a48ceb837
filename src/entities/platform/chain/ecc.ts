/**
 * secp256k1 on byte strings. A scalar may be a secret in every operation but `verify`, so points are always multiplied
 * in constant time. Operations whose result would be the point at infinity or the scalar 0 return null.
 */
import { secp256k1 } from "@noble/curves/secp256k1.js";
import { bytesToNumberBE, numberToBytesBE } from "@noble/curves/utils.js";
import { isBytes } from "@noble/hashes/utils.js";
import { expectBytes } from "./checks";

const { Point } = secp256k1;
const ORDER = Point.Fn.ORDER;
type CurvePoint = typeof Point.BASE;

export const isPrivate = (value: unknown): boolean =>
  isBytes(value) && value.length === 32 && secp256k1.utils.isValidSecretKey(value);

export function isPoint(value: unknown): value is Uint8Array {
  if (!isBytes(value) || (value.length !== 33 && value.length !== 65)) return false;
  return secp256k1.utils.isValidPublicKey(value);
}

export const isPointCompressed = (value: unknown): boolean => isPoint(value) && value.length === 33;

function readPoint(bytes: Uint8Array): CurvePoint {
  if (!isPoint(bytes)) throw new TypeError("Expected Point");
  return Point.fromBytes(bytes);
}

function readPrivate(bytes: Uint8Array): bigint {
  if (!isPrivate(bytes)) throw new TypeError("Expected Private");
  return bytesToNumberBE(bytes);
}

/** A number to add or multiply with: like a private key, but it may be 0. */
function readTweak(bytes: Uint8Array): bigint {
  const tweak = isBytes(bytes) && bytes.length === 32 ? bytesToNumberBE(bytes) : ORDER;
  if (tweak >= ORDER) throw new TypeError("Expected Tweak");
  return tweak;
}

const writePoint = (point: CurvePoint, compressed: boolean) => (point.is0() ? null : point.toBytes(compressed));
const times = (point: CurvePoint, scalar: bigint) => (scalar === 0n ? Point.ZERO : point.multiply(scalar));

export const pointAdd = (a: Uint8Array, b: Uint8Array, compressed = a.length === 33) =>
  writePoint(readPoint(a).add(readPoint(b)), compressed);

/** The point plus the scalar's public key. */
export const pointAddScalar = (point: Uint8Array, tweak: Uint8Array, compressed = point.length === 33) =>
  writePoint(readPoint(point).add(times(Point.BASE, readTweak(tweak))), compressed);

export const pointCompress = (point: Uint8Array, compressed = true) => readPoint(point).toBytes(compressed);

export const pointFromScalar = (privateKey: Uint8Array, compressed = true) =>
  times(Point.BASE, readPrivate(privateKey)).toBytes(compressed);

export const pointMultiply = (point: Uint8Array, tweak: Uint8Array, compressed = point.length === 33) =>
  writePoint(times(readPoint(point), readTweak(tweak)), compressed);

const writeScalar = (scalar: bigint) => (scalar === 0n ? null : numberToBytesBE(scalar, 32));

export const privateAdd = (privateKey: Uint8Array, tweak: Uint8Array) =>
  writeScalar((readPrivate(privateKey) + readTweak(tweak)) % ORDER);

export const privateSub = (privateKey: Uint8Array, tweak: Uint8Array) =>
  writeScalar((readPrivate(privateKey) + ORDER - readTweak(tweak)) % ORDER);

/** 64 bytes, r then s, with the nonce of RFC 6979 and the lower of the two possible s. */
export const sign = (hash: Uint8Array, privateKey: Uint8Array) => signWithEntropy(hash, privateKey);

export function signWithEntropy(hash: Uint8Array, privateKey: Uint8Array, extraEntropy?: Uint8Array) {
  expectBytes(hash, "hash", 32);
  readPrivate(privateKey);
  if (extraEntropy) expectBytes(extraEntropy, "extra entropy", 32);
  return secp256k1.sign(hash, privateKey, { prehash: false, lowS: true, extraEntropy });
}

/** Signs again, with a counter as extra entropy, until r is so low that its DER form needs no padding byte. */
export function signLowR(hash: Uint8Array, privateKey: Uint8Array) {
  let signature = sign(hash, privateKey);
  const extra = new Uint8Array(32);
  for (let counter = 1; signature[0] > 0x7f; counter++) {
    new DataView(extra.buffer).setUint32(0, counter, true);
    signature = signWithEntropy(hash, privateKey, extra);
  }
  return signature;
}

/** `strict` also refuses the higher of the two possible s. */
export function verify(hash: Uint8Array, publicKey: Uint8Array, signature: Uint8Array, strict = false): boolean {
  expectBytes(hash, "hash", 32);
  expectBytes(signature, "signature", 64);
  readPoint(publicKey);
  return secp256k1.verify(signature, hash, publicKey, { prehash: false, lowS: strict });
}
