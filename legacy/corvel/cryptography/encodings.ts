import { bytesToHex, hexToBytes } from "@noble/hashes/utils.js";
import { base64 } from "@scure/base";

export type Encoding = "utf8" | "hex";

export const toHex = (bytes: ArrayBuffer | Uint8Array): string => bytesToHex(new Uint8Array(bytes));
export const toBase64 = (bytes: ArrayBuffer): string => base64.encode(new Uint8Array(bytes));
export const fromBase64 = (text: string) => Uint8Array.from(base64.decode(text));

export const bytesOf = (text: string, encoding: Encoding) =>
  encoding === "hex" ? Uint8Array.from(hexToBytes(text)) : Uint8Array.from(new TextEncoder().encode(text));

export const textOf = (bytes: ArrayBuffer, encoding: Encoding): string =>
  encoding === "hex" ? toHex(bytes) : new TextDecoder().decode(bytes);
