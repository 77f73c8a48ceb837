/**
 * The room alias that both members of a one-to-one conversation compute. Not in identifiers.ts, so that the first page of a
 * guest loads no hash functions.
 */
import { sha224 } from "@noble/hashes/sha2.js";
import { bytesToHex, utf8ToBytes } from "@noble/hashes/utils.js";

const aliasHashes = new Map<string, string>();

/**
 * The alias of the room of two users: 56 hex digits, the same for both; null if both are the same user. `version`, from 2
 * up, gives further aliases for when earlier ones can't be used.
 */
export function directRoomAliasHash(myLocalPart: string, otherLocalPart: string, version?: number): string | null {
  if (myLocalPart === otherLocalPart) return null;
  // the product loses its low digits on purpose: both sides hash the text of a double
  const product = String(hexToNumber(myLocalPart) * hexToNumber(otherLocalPart) * 2);
  const text = version ? `${product}-${version}` : product;
  const hash = aliasHashes.get(text) ?? bytesToHex(sha224Digest(text));
  aliasHashes.set(text, hash);
  return hash;
}

/** Goes through BigInt, which rounds correctly; parseInt may be off in the last bit of such long texts. */
function hexToNumber(hex: string): number {
  const digits = /^[0-9a-f]+/i.exec(hex)?.[0];
  return digits ? Number(BigInt(`0x${digits}`)) : NaN;
}

export const sha224Digest = (text: string): Uint8Array => sha224(utf8ToBytes(text));
