import { sha256 } from "@noble/hashes/sha2.js";
import { bytesToHex, utf8ToBytes } from "@noble/hashes/utils.js";

/** SHA-256 of the text, hashed again until there are `count` rounds, as hexadecimal text. */
export function multisha(text: string, count = 100): string {
  let digest = utf8ToBytes(text);
  for (let round = 0; round < (count || 100); round++) digest = Uint8Array.from(sha256(digest));
  return bytesToHex(digest);
}

/** What only the owner of the private key can make for this hash or transaction id. */
export const secretFor = (privateKey: string, hash: string): string => multisha(`${multisha(privateKey)}_${hash}`, 10);
