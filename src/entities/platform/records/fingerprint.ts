import { bytesToHex } from "@noble/hashes/utils.js";
import { bitcoin } from "../chain/index.ts";

/** Tells an editing view whether a record's content has changed. */
export const fingerprint = (text: string): string => bytesToHex(bitcoin.crypto.sha256(text));
