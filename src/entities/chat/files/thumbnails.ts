/**
 * Loads thumbnails that the home server creates. They protect from small files with huge pictures, which would fill the memory.
 */
import { fetchMedia, thumbnailUrls } from "#entities/chat/matrix/index";
import { getMediaCache, safeType, thumbnailKey } from "#entities/chat/media/index";
import type { ChatStore } from "#entities/chat/store/index";
import { isShowableSize, measurePicture } from "./showable";

export interface Thumbnail {
  /** The mxc address of the picture, or its URL at a home server. */
  url: string;
  /** The approximate width and height of the thumbnail. */
  side: number;
  /** If given, the thumbnail is cached together with the files of that room. */
  roomId?: string;
}

/** Resolves to a blob URL, or to undefined if the server has no such picture. */
export async function loadThumbnail(chat: ChatStore, picture: Thumbnail): Promise<string | undefined> {
  const { url, side, roomId } = picture;
  const cache = roomId ? getMediaCache() : null;
  const key = thumbnailKey(url, side);
  const stored = await cache?.get(key).catch(() => null);
  if (stored) return URL.createObjectURL(stored);
  for (const address of thumbnailUrls(url, chat.service.baseUrl, side)) {
    const blob = await fetchPicture(address, chat.accountAddress);
    if (!blob) continue;
    const shown = URL.createObjectURL(blob);
    if (isShowableSize(await measurePicture(shown))) {
      cache?.put(key, blob, { roomId: roomId!, category: "media", fileName: "" }).catch(() => {});
      return shown;
    }
    URL.revokeObjectURL(shown);
  }
  return undefined;
}

async function fetchPicture(address: string, account: string): Promise<Blob | undefined> {
  try {
    const response = await fetchMedia(address, account);
    if (!response.ok) return undefined;
    const blob = await response.blob();
    return blob.slice(0, blob.size, safeType(blob.type));
  } catch {
    return undefined;
  }
}
