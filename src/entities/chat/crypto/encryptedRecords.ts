/** What an account keeps for its own devices where others could read or change it. */
import { hkdf } from "@noble/hashes/hkdf.js";
import { sha256 } from "@noble/hashes/sha2.js";
import { hexToBytes, utf8ToBytes } from "@noble/hashes/utils.js";
import { base64 } from "@scure/base";
import { AesSiv } from "./aesSiv";

/** A secret that all devices of the account derive alike, and nobody else can. `purpose` tells it from others. */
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
  return base64.encode(cipherFor(privateKeys, name).seal(utf8ToBytes(JSON.stringify(record)), 0));
}

/** Throws when it was not sealed by the account, or under another name. */
export function decryptRecord(privateKeys: readonly string[], name: string, sealed: string): unknown {
  return JSON.parse(new TextDecoder().decode(cipherFor(privateKeys, name).open(base64.decode(sealed), 0)));
}
