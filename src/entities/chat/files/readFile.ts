/** The bytes of a message's file: from this device, or from a home server. */
import { downloadUrls } from "#entities/chat/matrix/index";
import {
  getMediaCache,
  mediaCacheKey,
  mediaCategoryOf,
  safeType,
  thumbnailKey,
  THUMBNAIL_SIDE,
} from "#entities/chat/media/index";
import type { ChatStore } from "#entities/chat/store/index";
import type { DisplayMessage, FileInfo } from "#entities/chat/types";
import { sleep } from "#shared/lib/async/timeout";
import { findKey } from "./decrypt";
import { download } from "./download";
import { FileError } from "./fileError";
import { findServerFile } from "./serverFile";

const RETRY_DELAYS_MS = [1000, 3000, 6000];

export interface ReadOptions {
  signal: AbortSignal;
  onPercent?(percent: number): void;
}

const isOnPage = (url: string) => /^(blob|data):/.test(url);

/** The file is still being sent: its address leads to what was picked here. */
export const isUnsent = ({ fileInfo, id, _key = id }: DisplayMessage): boolean =>
  id === _key && !!fileInfo?.url.startsWith("blob:");

/** What this device has of it. Earlier versions kept files by their address alone; one that is still sealed is longer. */
export async function readStored({ fileInfo }: DisplayMessage): Promise<Blob | undefined> {
  if (!fileInfo?.url || isOnPage(fileInfo.url)) return undefined;
  try {
    const cache = getMediaCache();
    const earlier = async () => {
      const blob = await cache?.get(fileInfo.url);
      return blob?.size === fileInfo.size ? blob : undefined;
    };
    const blob = (await cache?.get(mediaCacheKey(fileInfo))) ?? (await earlier());
    return blob && withType(blob, fileInfo);
  } catch (error) {
    console.warn("[files] media cache read failed:", error);
    return undefined;
  }
}

export async function fetchFile(chat: ChatStore, message: DisplayMessage, options: ReadOptions): Promise<Blob> {
  const { fileInfo } = message;
  const described = fileInfo && isOnPage(fileInfo.url) ? await findServerFile(chat, message) : fileInfo;
  if (!described?.url || isOnPage(described.url))
    throw new FileError("missing", "Message has no usable file URL", { isFinal: true });
  const bytes = withType(await fetchWithRetries(chat, { ...message, fileInfo: described }, options), described);
  options.signal.throwIfAborted(); // the cache may be another account's by now
  return (await store(message, described, bytes)) ?? bytes;
}

const withType = (blob: Blob, { type }: FileInfo) => blob.slice(0, blob.size, safeType(type));

/** Tries the home servers in turn. */
async function fetchWithRetries(
  chat: ChatStore,
  message: DisplayMessage,
  { signal, onPercent = () => {} }: ReadOptions,
) {
  const { url, size, type, secrets } = message.fileInfo!;
  const urls = downloadUrls(url, chat.service.baseUrl);
  if (!urls.length) throw new FileError("missing", "File is at no home server", { isFinal: true });
  const options = { account: chat.accountAddress, size, type, signal, onPercent };
  for (let attempt = 0; ; attempt++) {
    try {
      const key = secrets?.keys ? await findKey(chat, message, secrets, signal) : undefined;
      const bytes = await download(pastCaches(urls[attempt % urls.length], attempt), options);
      return key ? await key.decrypt(bytes) : bytes;
    } catch (error) {
      signal.throwIfAborted();
      if ((error instanceof FileError && error.isFinal) || attempt === RETRY_DELAYS_MS.length) throw error;
      await sleep(RETRY_DELAYS_MS[attempt], signal);
    }
  }
}

/** A cache on the way may have kept the failure. */
function pastCaches(url: string, attempt: number): string {
  if (!attempt) return url;
  return `${url}${url.includes("?") ? "&" : "?"}cb=${Date.now()}_${attempt}`;
}

/** The copy of the media cache lies on the disk, while fresh bytes stay in memory for as long as they have an address. */
async function store({ roomId, type }: DisplayMessage, fileInfo: FileInfo, bytes: Blob): Promise<Blob | undefined> {
  const cache = getMediaCache();
  const key = mediaCacheKey(fileInfo);
  try {
    const category = mediaCategoryOf(type, fileInfo.type);
    const typed = bytes.slice(0, bytes.size, fileInfo.type); // for the application that may open it some day
    await cache?.put(key, typed, { roomId, category, fileName: fileInfo.name });
    void cache?.delete(thumbnailKey(fileInfo.url, THUMBNAIL_SIDE));
    return (await cache?.get(key)) ?? undefined;
  } catch (error) {
    console.warn("[files] media cache write failed:", error);
    return undefined;
  }
}
