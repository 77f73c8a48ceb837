import { sha256 } from "@noble/hashes/sha2.js";
import { bytesToHex, utf8ToBytes } from "@noble/hashes/utils.js";
import type { FileInfo } from "#entities/chat/types";

/**
 * The key of a message's file in the media cache. It depends on the encryption keys too, since other keys give another file.
 */
export function mediaCacheKey({ url, secrets }: Pick<FileInfo, "url" | "secrets">): string {
  if (!secrets?.keys) return url;
  return `${url}#${bytesToHex(sha256(utf8ToBytes(String(secrets.keys)))).slice(0, 24)}`;
}

/** The key of a thumbnail in the media cache. `side` is its approximate width and height. */
export const thumbnailKey = (url: string, side: number): string => `${url}#${side}`;

/** For the thumbnail that a message shows until the whole picture is loaded. */
export const THUMBNAIL_SIDE = 400;
