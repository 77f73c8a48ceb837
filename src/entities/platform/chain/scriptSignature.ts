/** Signatures in scripts: r and s in DER (BIP66), then one byte with the hash type. */
import { concatBytes } from "@noble/hashes/utils.js";
import { expectBytes } from "./checks";

/** ALL, NONE or SINGLE, each with or without ANYONECANPAY. */
export function isDefinedHashType(hashType: number): boolean {
  const base = hashType & ~0x80;
  return base > 0 && base < 4;
}

/** A DER integer is signed: a set top bit needs a zero byte before it, and no other zero may lead. */
function toDerInteger(bytes: Uint8Array): Uint8Array {
  let start = 0;
  while (start < bytes.length - 1 && bytes[start] === 0) start++;
  const digits = bytes.subarray(start);
  return digits[0] & 0x80 ? concatBytes(Uint8Array.of(0), digits) : digits;
}

export function encode(signature: Uint8Array, hashType: number): Uint8Array {
  expectBytes(signature, "signature", 64);
  if (!isDefinedHashType(hashType)) throw new Error(`Invalid hashType ${hashType}`);
  const r = toDerInteger(signature.subarray(0, 32));
  const s = toDerInteger(signature.subarray(32));
  const head = Uint8Array.of(0x30, r.length + s.length + 4, 0x02, r.length);
  return concatBytes(head, r, Uint8Array.of(0x02, s.length), s, Uint8Array.of(hashType));
}

function readDer(der: Uint8Array): [r: Uint8Array, s: Uint8Array] {
  if (der.length < 8) throw new Error("DER sequence length is too short");
  if (der.length > 72) throw new Error("DER sequence length is too long");
  if (der[0] !== 0x30) throw new Error("Expected DER sequence");
  if (der[1] !== der.length - 2) throw new Error("DER sequence length is invalid");

  const sAt = 6 + der[3];
  if (der[2] !== 0x02) throw new Error("Expected DER integer");
  if (der[3] === 0) throw new Error("R length is zero");
  if (sAt >= der.length) throw new Error("R length is too long");
  if (der[sAt - 2] !== 0x02) throw new Error("Expected DER integer (2)");
  if (der[sAt - 1] === 0) throw new Error("S length is zero");
  if (sAt + der[sAt - 1] !== der.length) throw new Error("S length is invalid");

  const r = der.subarray(4, sAt - 2);
  const s = der.subarray(sAt);
  for (const [name, value] of Object.entries({ R: r, S: s })) {
    if (value[0] & 0x80) throw new Error(`${name} value is negative`);
    if (value.length > 1 && value[0] === 0 && !(value[1] & 0x80)) throw new Error(`${name} value excessively padded`);
  }
  return [r, s];
}

function fromDerInteger(value: Uint8Array): Uint8Array {
  const digits = value[0] === 0 ? value.subarray(1) : value;
  if (digits.length > 32) throw new Error("Signature value is too long");
  const bytes = new Uint8Array(32);
  bytes.set(digits, 32 - digits.length);
  return bytes;
}

export function decode(bytes: Uint8Array): { signature: Uint8Array; hashType: number } {
  const hashType = bytes[bytes.length - 1];
  if (!isDefinedHashType(hashType)) throw new Error(`Invalid hashType ${hashType}`);
  const [r, s] = readDer(bytes.subarray(0, -1));
  return { signature: concatBytes(fromDerInteger(r), fromDerInteger(s)), hashType };
}

export function isCanonicalScriptSignature(value: unknown): value is Uint8Array {
  try {
    expectBytes(value, "signature");
    decode(value);
    return true;
  } catch {
    return false;
  }
}
