import { bytesToHex } from "@noble/hashes/utils.js";
import { page } from "./page.ts";

/** Tells an editing view whether a record's content has changed. */
export const fingerprint = (text: string): string => bytesToHex(page.bitcoin.crypto.sha256(text));
