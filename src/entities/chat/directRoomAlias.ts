/**
 * The alias that both members of a one-to-one conversation compute alike. Apart from identifiers.ts, so that a guest's
 * first page comes without hash functions.
 */
import { sha224 } from "@noble/hashes/sha2.js";
import { bytesToHex, utf8ToBytes } from "@noble/hashes/utils.js";

const aliasHashes = new Map<string, string>();

/**
 * The name of the room of two users: 56 hex digits, the same for both sides; null for a user with oneself. Versions, from
 * 2 up, name the rooms that follow when older ones are dead.
 */
export function directRoomAliasHash(myLocalPart: string, otherLocalPart: string, version?: number): string | null {
  if (myLocalPart === otherLocalPart) return null;
  // The product is meant to lose its low digits: both sides hash the text of a double.
  const product = String(hexToNumber(myLocalPart) * hexToNumber(otherLocalPart) * 2);
  const text = version ? `${product}-${version}` : product;
  let hash = aliasHashes.get(text);
  if (!hash) aliasHashes.set(text, (hash = bytesToHex(sha224Digest(text))));
  return hash;
}

/** Goes through BigInt, which rounds correctly; parseInt may be off in the last bit of such long texts. */
function hexToNumber(hex: string): number {
  const digits = /^[0-9a-f]+/i.exec(hex)?.[0];
  return digits ? Number(BigInt(`0x${digits}`)) : NaN;
}

export const sha224Digest = (text: string): Uint8Array => sha224(utf8ToBytes(text));
