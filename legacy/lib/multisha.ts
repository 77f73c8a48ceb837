import { sha256 } from "@noble/hashes/sha2.js";
import { bytesToHex, utf8ToBytes } from "@noble/hashes/utils.js";

/** Applies SHA-256 `count` times. Returns hex digits. */
export function multisha(text: string, count = 100): string {
  let digest = utf8ToBytes(text);
  for (let round = 0; round < (count || 100); round++) digest = Uint8Array.from(sha256(digest));
  return bytesToHex(digest);
}

/** Derives a secret for a hash or transaction id. Only the owner of the private key can do that. */
export const secretFor = (privateKey: string, hash: string): string => multisha(`${multisha(privateKey)}_${hash}`, 10);
