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
/** Writing begins after such a pause: until then somebody may wait for what is being read. */
const PAUSE_MS = 1000;
/** Records in one write: more would hold up the page. */
const WRITE_SIZE = 100;

/**
 * A lasting cache of texts with a time to live, one database for each name. What is asked for while a read is under way shares
 * the next one, and what is to be written waits for a pause: a search through a long history would otherwise spend a third of
 * its time on copies that only a later one needs.
 */
export class ChatStorage {
  readonly #database: Dexie;
  readonly #items: Table<ChatStorageRecord, string>;
  #reading: { keys: string[]; found: Promise<Map<string, string>> } | undefined;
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
    if (!this.#reading) {
      const found = this.#lastRead.then(() => this.#read());
      this.#reading = { keys: [], found };
      this.#lastRead = found.catch(() => {});
    }
    const { keys, found } = this.#reading;
    keys.push(key);
    return (await found).get(key);
  }

  async #read(): Promise<Map<string, string>> {
    const { keys } = this.#reading!;
    this.#reading = undefined;
    const records = await this.#items.bulkGet(keys);
    return new Map(records.filter((record) => record !== undefined).map(({ id, message }) => [id, message]));
  }

  /** Resolves when the value is stored; `get` gives it at once. */
  set(key: string, value: string): Promise<void> {
    if (this.#unwritten.get(key) !== value) this.#lastSet = performance.now();
    this.#unwritten.set(key, value);
    return (this.#writing ??= this.#write());
  }

  async #write(): Promise<void> {
    for (let rest = PAUSE_MS; rest > 0; rest = this.#lastSet + PAUSE_MS - performance.now()) await sleep(rest);
    this.#writing = undefined;
    const cachedAt = hourStampSeconds();
    const records = [...this.#unwritten].map(([id, message]) => ({ id, message, cachedAt }));
    try {
      for (let i = 0; i < records.length; i += WRITE_SIZE) {
        await this.#items.bulkPut(records.slice(i, i + WRITE_SIZE));
        await yieldToEventLoop();
      }
    } finally {
      for (const { id, message } of records) if (this.#unwritten.get(id) === message) this.#unwritten.delete(id);
    }
  }

  /** Removes every entry whose key begins so. */
  async clear(prefix: string): Promise<void> {
    for (const key of this.#unwritten.keys()) if (key.startsWith(prefix)) this.#unwritten.delete(key);
    await this.#items.where("id").startsWith(prefix).delete();
  }

  close(): void {
    this.#database.close();
  }
}

/** Opens the cache and lets go of what is older than its time to live. */
export async function openChatStorage(name: string, ttlSeconds = DEFAULT_TTL_SECONDS): Promise<ChatStorage> {
  // Deleted by somebody else, it must not come back through a late write.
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
  expired.delete().catch(() => {}); // the next start tries again
  return new ChatStorage(database);
}
