import { sha256 } from "@noble/hashes/sha2.js";
import { bytesToHex, utf8ToBytes } from "@noble/hashes/utils.js";
import type { FileInfo } from "#entities/chat/types";

/**
 * The name of a message's file in the media cache. It depends on the secrets too: bytes that were deciphered with
 * others are another file.
 */
export function mediaCacheKey({ url, secrets }: Pick<FileInfo, "url" | "secrets">): string {
  if (!secrets?.keys) return url;
  return `${url}#${bytesToHex(sha256(utf8ToBytes(String(secrets.keys)))).slice(0, 24)}`;
}

/** The name of a picture that the home server has made small: `side` is about the length of its sides. */
export const thumbnailKey = (url: string, side: number): string => `${url}#${side}`;

/** Of the small picture that stands in a message until somebody wants the whole one. */
export const THUMBNAIL_SIDE = 400;
