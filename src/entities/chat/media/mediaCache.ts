/** Keeps downloaded and decrypted media on the device. Deletes the least recently used files when the limit is exceeded. */
import type { ChatDatabase, MediaCacheEntry } from "#entities/chat/db/index";
import type { LocalMessage } from "#entities/chat/types";
import type { MediaStore } from "./mediaStore";
import { safeType } from "./safeType";

export type MediaCategory = MediaCacheEntry["category"];
export type MediaMeta = Pick<MediaCacheEntry, "roomId" | "category" | "fileName">;

const ignore = () => {};
/** Groups files without a room. */
const UNKNOWN_ROOM = "unknown";
const storedRoomId = (roomId: string) => (roomId === UNKNOWN_ROOM ? "" : roomId);
const newestFirst = (entries: MediaCacheEntry[]) => [...entries].sort((a, b) => b.createdAt - a.createdAt);

export class MediaCache {
  private maxBytes: number;
  private readonly puts = new Map<string, Promise<void>>();
  /** Nothing is stored while the cache is being emptied, and after the account has signed out. */
  private disposed = false;

  constructor(
    readonly database: ChatDatabase,
    private readonly store: MediaStore,
    options: { maxBytes: number },
  ) {
    this.maxBytes = Math.max(0, options.maxBytes);
    database.onQuotaExceeded = () => this.freeSpace();
  }

  private get index() {
    return this.database.mediaCacheIndex;
  }

  /** Reads a file without counting that as a use: files that were not used for long are deleted first. */
  async peek(mxc: string): Promise<Blob | null> {
    const entry = await this.index.get(mxc).catch(() => undefined);
    if (!entry) return null;
    const blob = await this.store.read(mxc);
    if (!blob) {
      await this.index.delete(mxc).catch(ignore);
      return null;
    }
    return blob.slice(0, blob.size, safeType(entry.mime));
  }

  async get(mxc: string): Promise<Blob | null> {
    const blob = await this.peek(mxc);
    if (blob) await this.index.update(mxc, { accessedAt: Date.now() }).catch(ignore);
    return blob;
  }

  /** Rejects when the file cannot be stored. */
  put(mxc: string, blob: Blob, meta: MediaMeta): Promise<void> {
    if (this.disposed) return Promise.resolve();
    const running = this.puts.get(mxc);
    if (running) return running;
    const put = this.write(mxc, blob, meta).finally(() => this.puts.delete(mxc));
    this.puts.set(mxc, put);
    return put;
  }

  private async write(mxc: string, blob: Blob, { roomId, category, fileName }: MediaMeta): Promise<void> {
    await this.store.write(mxc, blob);
    if (this.disposed) return this.store.delete(mxc).catch(ignore);
    const previous = await this.index.get(mxc).catch(() => undefined);
    const now = Date.now();
    const mime = blob.type || "application/octet-stream";
    const createdAt = previous?.createdAt ?? now;
    await this.index.put({ mxc, size: blob.size, mime, accessedAt: now, createdAt, roomId, category, fileName });
    await this.evict().catch(ignore);
  }

  private async evict(): Promise<void> {
    if (this.maxBytes <= 0) return this.clearAll(this.disposed);
    let total = await this.getTotalSize();
    if (total <= this.maxBytes) return;
    for (const entry of await this.index.orderBy("accessedAt").toArray()) {
      if (total <= this.maxBytes) return;
      await this.delete(entry.mxc);
      total -= entry.size;
    }
  }

  async delete(mxc: string): Promise<void> {
    await this.index.delete(mxc).catch(ignore);
    await this.store.delete(mxc).catch(ignore);
  }

  /** Deletes all files. With `keepDisposed`, for an account that signs out, nothing is stored afterwards. */
  async clearAll(keepDisposed = false): Promise<void> {
    this.disposed = true;
    await Promise.allSettled(this.puts.values());
    await this.index.clear().catch(ignore);
    await this.store.clear().catch(ignore);
    this.disposed = keepDisposed;
  }

  /** For a full disk: empties the cache, since its files can be downloaded again. Resolves to false if it is empty already. */
  private async freeSpace(): Promise<boolean> {
    if (!(await this.getTotalSize())) return false;
    await this.clearAll(this.disposed);
    return true;
  }

  /** Deletes the files of a deleted message, or those of the whole room. */
  async forget(roomId: string, message?: Pick<LocalMessage, "fileInfo" | "linkPreview">): Promise<void> {
    if (!message) return void (await this.deleteByRoom(roomId));
    for (const url of [message.fileInfo?.url, message.linkPreview?.imageUrl]) {
      if (!url) continue;
      // thumbnails and encrypted files have the same URL, followed by "#" and a suffix
      const entries = this.index.where("mxc").equals(url).or("mxc").startsWith(`${url}#`);
      // another room may contain the same file
      for (const mxc of await entries.filter((entry) => entry.roomId === roomId).primaryKeys()) await this.delete(mxc);
    }
  }

  async deleteByRoom(roomId: string): Promise<number> {
    const keys = await this.index.where("roomId").equals(storedRoomId(roomId)).primaryKeys();
    await this.index.bulkDelete(keys).catch(ignore);
    await Promise.allSettled(keys.map((mxc) => this.store.delete(mxc)));
    return keys.length;
  }

  async setMaxBytes(bytes: number): Promise<void> {
    this.maxBytes = Math.max(0, bytes);
    await this.evict();
  }

  async getTotalSize(): Promise<number> {
    // reads all entries at once, which is far faster than one by one, and needed for each new file
    const entries = await this.index.toArray();
    return entries.reduce((total, { size }) => total + size, 0);
  }

  /** The data for the storage settings. */
  async snapshot() {
    const entries = newestFirst(await this.index.toArray());
    const inCategory = (category: MediaCategory) => entries.filter((entry) => entry.category === category);
    const byCategory = { media: inCategory("media"), file: inCategory("file"), voice: inCategory("voice") };
    return { byRoom: sizesByRoom(entries), byCategory };
  }
}

function sizesByRoom(entries: MediaCacheEntry[]) {
  const rooms = new Map<
    string,
    { roomId: string; totalBytes: number; byCategory: Record<MediaCategory, number>; count: number }
  >();
  for (const entry of entries) {
    const roomId = entry.roomId || UNKNOWN_ROOM;
    const room = rooms.get(roomId) ?? { roomId, totalBytes: 0, byCategory: { media: 0, file: 0, voice: 0 }, count: 0 };
    rooms.set(roomId, room);
    room.totalBytes += entry.size;
    room.byCategory[entry.category ?? "file"] += entry.size;
    room.count++;
  }
  return [...rooms.values()].sort((a, b) => b.totalBytes - a.totalBytes);
}
