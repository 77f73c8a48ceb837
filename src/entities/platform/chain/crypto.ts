/** The hash functions of scripts, keys and transactions. A text counts as its UTF-8 bytes. */
import { ripemd160 as ripemd, sha1 as sha } from "@noble/hashes/legacy.js";
import { sha256 as sha2 } from "@noble/hashes/sha2.js";
import { utf8ToBytes } from "@noble/hashes/utils.js";

type Input = Uint8Array | string;
const bytes = (data: Input) => (typeof data === "string" ? utf8ToBytes(data) : data);

export const ripemd160 = (data: Input) => ripemd(bytes(data));
export const sha1 = (data: Input) => sha(bytes(data));
export const sha256 = (data: Input) => sha2(bytes(data));
/** RIPEMD-160 of SHA-256. */
export const hash160 = (data: Input) => ripemd(sha2(bytes(data)));
/** SHA-256 twice. */
export const hash256 = (data: Input) => sha2(sha2(bytes(data)));
