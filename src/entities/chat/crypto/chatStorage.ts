import Dexie, { type Table } from "dexie";
import { hourStampSeconds } from "#entities/chat/identifiers";
import { yieldToEventLoop } from "#shared/lib/async/eventLoop";
import { sleep } from "#shared/lib/async/timeout";

interface ChatStorageRecord {
  id: string;
  message: string;
  /** Seconds, rounded down to the hour. */
  cachedAt: number;
}

const DEFAULT_TTL_SECONDS = 30 * 24 * 3600;
/** Values are written once none was set for this long, so that writing does not delay reads. */
const WRITE_DELAY_MS = 1000;
/** More records in one write would block the page. */
const BATCH_SIZE = 100;

/**
 * A persistent cache of texts with a time to live, one database for each name. Reads and writes are batched: otherwise
 * a search through a long history would spend a third of its time on writing to this cache.
 */
export class ChatStorage {
  readonly #database: Dexie;
  readonly #items: Table<ChatStorageRecord, string>;
  /** Collects keys while the last read is running. */
  #nextRead: { keys: string[]; found: Promise<Map<string, string>> } | undefined;
  #lastRead: Promise<unknown> = Promise.resolve();
  readonly #unwritten = new Map<string, string>();
  #writing: Promise<void> | undefined;
  #lastSet = 0;

  constructor(database: Dexie) {
    this.#database = database;
    this.#items = database.table("items");
  }

  async get(key: string): Promise<string | undefined> {
    const unwritten = this.#unwritten.get(key);
    if (unwritten !== undefined) return unwritten;
    if (!this.#nextRead) {
      const found = this.#lastRead.then(() => this.#read());
      this.#nextRead = { keys: [], found };
      this.#lastRead = found.catch(() => {});
    }
    const { keys, found } = this.#nextRead;
    keys.push(key);
    return (await found).get(key);
  }

  async #read(): Promise<Map<string, string>> {
    const { keys } = this.#nextRead!;
    this.#nextRead = undefined;
    const records = await this.#items.bulkGet(keys);
    return new Map(records.filter((record) => record !== undefined).map(({ id, message }) => [id, message]));
  }

  /** Resolves when the value is stored. `get` returns it at once. */
  set(key: string, value: string): Promise<void> {
    if (this.#unwritten.get(key) !== value) this.#lastSet = performance.now();
    this.#unwritten.set(key, value);
    return (this.#writing ??= this.#write());
  }

  async #write(): Promise<void> {
    let delay = WRITE_DELAY_MS;
    while (delay > 0) {
      await sleep(delay);
      delay = this.#lastSet + WRITE_DELAY_MS - performance.now();
    }
    this.#writing = undefined;
    const cachedAt = hourStampSeconds();
    const records = [...this.#unwritten].map(([id, message]) => ({ id, message, cachedAt }));
    try {
      for (let i = 0; i < records.length; i += BATCH_SIZE) {
        await this.#items.bulkPut(records.slice(i, i + BATCH_SIZE));
        await yieldToEventLoop();
      }
    } finally {
      for (const { id, message } of records) if (this.#unwritten.get(id) === message) this.#unwritten.delete(id);
    }
  }

  /** Deletes all entries whose key begins with the prefix. */
  async clear(prefix: string): Promise<void> {
    for (const key of this.#unwritten.keys()) if (key.startsWith(prefix)) this.#unwritten.delete(key);
    await this.#items.where("id").startsWith(prefix).delete();
  }

  close(): void {
    this.#database.close();
  }
}

/** Opens the cache and deletes expired entries. */
export async function openChatStorage(name: string, ttlSeconds = DEFAULT_TTL_SECONDS): Promise<ChatStorage> {
  // With `autoOpen`, a late write would create a deleted database again.
  const database = new Dexie(name, { autoOpen: false, indexedDB, IDBKeyRange });
  database.version(1).stores({ items: "id, cachedAt" });
  try {
    await database.open();
  } catch (error) {
    throw new Error("ChatStorage: error initiating IndexedDB", { cause: error });
  }
  const expired = database
    .table("items")
    .where("cachedAt")
    .belowOrEqual(hourStampSeconds() - ttlSeconds);
  expired.delete().catch(() => {}); // retried at the next start
  return new ChatStorage(database);
}
