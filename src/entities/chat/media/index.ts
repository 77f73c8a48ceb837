/** The cache of downloaded media. Each signed-in account has one. */
import type { ChatDatabase } from "#entities/chat/db/index";
import type { MessageType } from "#entities/chat/types";
import { isNative } from "#shared/native/platform";
import { removeSharedCopies } from "#shared/native/sharedFile";
import { getMediaCacheLimitMb, storeMediaCacheLimitMb } from "./cacheLimit";
import { MediaCache, type MediaCategory } from "./mediaCache";
import { CacheDirMediaStore, IndexedDbMediaStore } from "./mediaStore";

export { getMediaCacheLimitMb, MEDIA_CACHE_LIMIT_KEY, MEDIA_CACHE_MAX_MB, MEDIA_CACHE_MIN_MB } from "./cacheLimit";
export { mediaCacheKey, thumbnailKey, THUMBNAIL_SIDE } from "./cacheKey";
export { MediaCache, type MediaCategory } from "./mediaCache";
export { fetchPreview } from "./linkPreview";
export { safeType } from "./safeType";
export { throttleUploadProgress } from "./uploadProgress";

const limitInBytes = () => getMediaCacheLimitMb() * 1024 * 1024;

let cache: MediaCache | null = null;

/** null before sign-in and after logout. */
export const getMediaCache = (): MediaCache | null => cache;

/** Returns the cache of the account to which the database belongs, and creates it if necessary. */
export function openMediaCache({ db }: { db: ChatDatabase }): MediaCache {
  if (cache?.database !== db) {
    const store = isNative ? new CacheDirMediaStore() : new IndexedDbMediaStore(db);
    cache = new MediaCache(db, store, { maxBytes: limitInBytes() });
  }
  return cache;
}

/** Empties the cache at logout. */
export async function dropMediaCache(): Promise<void> {
  const dropped = cache;
  cache = null;
  await dropped?.clearAll(true);
}

/**
 * Deletes files from a phone when an account is removed: cached media, which phones keep outside the database, and files shared
 * with other applications. Those of the current account are kept.
 */
export async function removeFiles(): Promise<void> {
  if (!isNative) return;
  const store = new CacheDirMediaStore();
  const names = cache?.database.mediaCacheIndex.toCollection().primaryKeys();
  const kept = await names?.catch(() => []);
  await (kept?.length ? store.clearExcept(kept) : store.clear());
  await removeSharedCopies();
}

export async function setMediaCacheLimitMb(mb: number): Promise<void> {
  storeMediaCacheLimitMb(mb);
  await cache?.setMaxBytes(limitInBytes());
}

export function mediaCategoryOf(type: MessageType, mimeType: string): MediaCategory {
  const kind = type === "file" ? mimeType.split("/", 1)[0] : type;
  if (kind === "image" || kind === "video" || kind === "videoCircle") return "media";
  return kind === "audio" ? "voice" : "file";
}
