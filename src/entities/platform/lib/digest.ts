import { md5 } from "@noble/hashes/legacy.js";
import { bytesToHex } from "@noble/hashes/utils.js";
import { trim } from "./text";
import { hexDecodeName, hexEncodeName } from "#entities/platform/hexName";

/** Hashes one byte for each code unit of the text. */
export const MD5 = (text: string): string =>
  bytesToHex(md5(Uint8Array.from({ length: text.length }, (_, i) => text.charCodeAt(i) & 0xff)));

/** Whether both have the same JSON. */
export const equalhash = (a: unknown, b: unknown): boolean =>
  MD5(JSON.stringify(a) ?? "") === MD5(JSON.stringify(b) ?? "");

export const hexEncode = hexEncodeName;
export const hexDecode = (hex: string): string => hexDecodeName(trim(hex));
