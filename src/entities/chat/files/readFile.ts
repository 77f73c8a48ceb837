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

const isLocalUrl = (url: string) => /^(blob|data):/.test(url);

/** Whether the file is still being sent. Its URL is then that of the file picked on this device. */
export const isUnsent = ({ fileInfo, id, _key = id }: DisplayMessage): boolean =>
  id === _key && !!fileInfo?.url.startsWith("blob:");

/**
 * Reads the file from the media cache. Earlier versions used only the URL as the key, and could store a file before its
 * decryption: then its size differs.
 */
export async function readStored({ fileInfo }: DisplayMessage): Promise<Blob | undefined> {
  if (!fileInfo?.url || isLocalUrl(fileInfo.url)) return undefined;
  try {
    const cache = getMediaCache();
    const readEarlier = async () => {
      const blob = await cache?.get(fileInfo.url);
      return blob?.size === fileInfo.size ? blob : undefined;
    };
    const blob = (await cache?.get(mediaCacheKey(fileInfo))) ?? (await readEarlier());
    return blob && withType(blob, fileInfo);
  } catch (error) {
    console.warn("[files] media cache read failed:", error);
    return undefined;
  }
}

export async function fetchFile(chat: ChatStore, message: DisplayMessage, options: ReadOptions): Promise<Blob> {
  const { fileInfo } = message;
  const described = fileInfo && isLocalUrl(fileInfo.url) ? await findServerFile(chat, message) : fileInfo;
  if (!described?.url || isLocalUrl(described.url))
    throw new FileError("missing", "Message has no usable file URL", { isFinal: true });
  const bytes = withType(await fetchWithRetries(chat, { ...message, fileInfo: described }, options), described);
  options.signal.throwIfAborted(); // another account may be active by now, with another cache
  return (await store(message, described, bytes)) ?? bytes;
}

const withType = (blob: Blob, { type }: FileInfo) => blob.slice(0, blob.size, safeType(type));

/** Tries the home servers one after the other. */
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
      const bytes = await download(bypassCaches(urls[attempt % urls.length], attempt), options);
      return key ? await key.decrypt(bytes) : bytes;
    } catch (error) {
      signal.throwIfAborted();
      if ((error instanceof FileError && error.isFinal) || attempt === RETRY_DELAYS_MS.length) throw error;
      await sleep(RETRY_DELAYS_MS[attempt], signal);
    }
  }
}

/** Changes the URL for retries, since an HTTP cache may have stored the failure. */
function bypassCaches(url: string, attempt: number): string {
  if (!attempt) return url;
  return `${url}${url.includes("?") ? "&" : "?"}cb=${Date.now()}_${attempt}`;
}

/** Stores the file, and returns the stored copy: that is on the disk, while the downloaded one would stay in memory. */
async function store({ roomId, type }: DisplayMessage, fileInfo: FileInfo, bytes: Blob): Promise<Blob | undefined> {
  const cache = getMediaCache();
  const key = mediaCacheKey(fileInfo);
  try {
    const category = mediaCategoryOf(type, fileInfo.type);
    const typed = bytes.slice(0, bytes.size, fileInfo.type); // for applications that open the file later
    await cache?.put(key, typed, { roomId, category, fileName: fileInfo.name });
    void cache?.delete(thumbnailKey(fileInfo.url, THUMBNAIL_SIDE));
    return (await cache?.get(key)) ?? undefined;
  } catch (error) {
    console.warn("[files] media cache write failed:", error);
    return undefined;
  }
}
