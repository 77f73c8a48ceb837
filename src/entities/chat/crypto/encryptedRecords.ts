/**
 * Encrypts records that the account stores on the home server for its own devices: with AES-SIV (RFC 5297), whose key is
 * derived from the account's private keys by HKDF (RFC 5869).
 */
import { hkdf } from "@noble/hashes/hkdf.js";
import { sha256 } from "@noble/hashes/sha2.js";
import { hexToBytes, utf8ToBytes } from "@noble/hashes/utils.js";
import { base64 } from "@scure/base";
import { AesSiv } from "./aesSiv";

/** Derives a secret that only the devices of the account know, and that is different for each `purpose`. */
export function deriveOwnSecret(
  privateKeys: readonly string[],
  purpose: readonly unknown[],
  bytes: number,
): Uint8Array {
  if (!privateKeys.length) throw new Error("The account's keys are not there");
  return hkdf(sha256, hexToBytes(privateKeys.join("")), undefined, utf8ToBytes(JSON.stringify(purpose)), bytes);
}

const cipherFor = (privateKeys: readonly string[], name: string) =>
  new AesSiv(deriveOwnSecret(privateKeys, ["record", name], 32));

export function encryptRecord(privateKeys: readonly string[], name: string, record: unknown): string {
  return base64.encode(cipherFor(privateKeys, name).encrypt(utf8ToBytes(JSON.stringify(record)), 0));
}

/** Throws when the record was encrypted by another account or with another name. */
export function decryptRecord(privateKeys: readonly string[], name: string, encrypted: string): unknown {
  return JSON.parse(new TextDecoder().decode(cipherFor(privateKeys, name).decrypt(base64.decode(encrypted), 0)));
}
