import { bytesToHex } from "@noble/hashes/utils.js";
import { bitcoin } from "#entities/platform/chain/index";

/** Lets an editing view find out whether the content of a record has changed. */
export const fingerprint = (text: string): string => bytesToHex(bitcoin.crypto.sha256(text));
