/** Private keys as text: a version byte, the key and, for a compressed public key, a flag, in base58check. */
import { concatBytes } from "@noble/hashes/utils.js";
import { base58check } from "./address";

export interface Wif {
  version: number;
  privateKey: Uint8Array;
  compressed: boolean;
}

export const encodeWif = ({ version, privateKey, compressed }: Wif): string =>
  base58check.encode(concatBytes(Uint8Array.of(version), privateKey, Uint8Array.from(compressed ? [1] : [])));

export function decodeWif(text: string): Wif {
  const bytes = base58check.decode(text);
  if (bytes.length !== 33 && bytes.length !== 34) throw new Error("Invalid WIF length");
  if (bytes.length === 34 && bytes[33] !== 1) throw new Error("Invalid compression flag");
  return { version: bytes[0], privateKey: bytes.slice(1, 33), compressed: bytes.length === 34 };
}
