import { bytesToHex } from "@noble/hashes/utils.js";
import { bitcoin } from "#entities/platform/chain/index";

/** Tells an editing view whether a record's content has changed. */
export const fingerprint = (text: string): string => bytesToHex(bitcoin.crypto.sha256(text));
