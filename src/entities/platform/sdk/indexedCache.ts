/** A cache in IndexedDB whose records expire. */
import { rand } from "#entities/platform/lib/random";
import { apptimeCorrection, unixTime, useapptimeCorrection } from "./shell";

interface ExpiringCacheRecord {
  id: IDBValidKey;
  message: any; // the cached value
  /** Unix seconds. */
  cachedTo: number;
  date: number;
}

const NOT_OPENED = "HCryptoStorage error initiating IndexedDB";
const PURGE_DELAY_MS = [15_000, 40_000] as const;

const resultOf = <T>(request: IDBRequest<T>): Promise<T> =>
  new Promise((resolve, reject) => {
    request.onsuccess = () => resolve(request.result);
    request.onerror = () => reject(request.error);
  });

/** Records that expired before this are deleted. Later ones are kept for `withExpired`. */
const expiryLimit = () => unixTime() - (useapptimeCorrection() ? apptimeCorrection : 0);

export class ResoursesDB {
  readonly #name: string;
  readonly #version?: number;
  readonly #stores: string[];
  #database?: Promise<IDBDatabase>;

  /** Without a version, an existing database is used as it is. */
  constructor(name: string, version: number | undefined, stores: string[]) {
    this.#name = name;
    this.#version = version;
    this.#stores = stores;
  }

  /** Opens the database once; after a failure, or when another tab has changed it, the next call opens it again. */
  getdb(): Promise<IDBDatabase> {
    this.#database ??= this.#open().catch((error) => {
      this.#database = undefined;
      console.error(`[cache] ${this.#name} not opened:`, error);
      throw NOT_OPENED;
    });
    return this.#database;
  }

  #open(): Promise<IDBDatabase> {
    const request = indexedDB.open(this.#name, this.#version);
    request.onupgradeneeded = () => {
      const database = request.result;
      for (const store of Array.from(database.objectStoreNames)) database.deleteObjectStore(store);
      for (const store of this.#stores) database.createObjectStore(store, { keyPath: "id" });
    };
    return new Promise((resolve, reject) => {
      request.onerror = () => reject(request.error);
      request.onblocked = () => reject(new Error("blocked by another tab"));
      request.onsuccess = () => {
        const database = request.result;
        database.onversionchange = () => {
          database.close();
          this.#database = undefined;
        };
        for (const store of database.objectStoreNames)
          setTimeout(() => void this.#purge(store), rand(...PURGE_DELAY_MS));
        resolve(database);
      };
    });
  }

  async #store(name: string, mode: IDBTransactionMode): Promise<IDBObjectStore> {
    return (await this.getdb()).transaction(name, mode).objectStore(name);
  }

  /** Stores the value for `lifetime` seconds. */
  async set(store: string, lifetime: number, id: IDBValidKey, message: unknown): Promise<true> {
    const date = unixTime();
    const record: ExpiringCacheRecord = { id, message, cachedTo: date + lifetime, date };
    await resultOf((await this.#store(store, "readwrite")).put(record));
    return true;
  }

  /** Rejects if the record is missing or expired. With the flag, expired records are returned while they exist. */
  async get(store: string, id: IDBValidKey, withExpired = false): Promise<{ data: any; date: number }> {
    const record: ExpiringCacheRecord | undefined = await resultOf((await this.#store(store, "readonly")).get(id));
    if (!record) throw "Data does not exist";
    if (!record.message) throw "Message property does not exist";
    if (!withExpired && record.cachedTo <= unixTime()) {
      if (record.cachedTo > expiryLimit()) throw "Data does not exist";
      this.clear(store, id).catch((error) => console.warn("[cache] expired record not deleted:", error));
      throw "delete";
    }
    return { data: record.message, date: record.date ?? unixTime() };
  }

  async clear(store: string, id: IDBValidKey | IDBKeyRange): Promise<true> {
    await resultOf((await this.#store(store, "readwrite")).delete(id));
    return true;
  }

  clearMany(store: string, ids: IDBValidKey[]): Promise<true[]> {
    return Promise.all(ids.map((id) => this.clear(store, id)));
  }

  async clearAll(store: string): Promise<true> {
    await resultOf((await this.#store(store, "readwrite")).clear());
    return true;
  }

  /** Deletes expired records. */
  async #purge(store: string): Promise<void> {
    if (!this.#database) return;
    try {
      const limit = expiryLimit();
      const request = (await this.#store(store, "readwrite")).openCursor();
      request.onsuccess = () => {
        const cursor = request.result;
        if (!cursor) return;
        if ((cursor.value as ExpiringCacheRecord).cachedTo <= limit) cursor.delete();
        cursor.continue();
      };
    } catch (error) {
      console.warn(`[cache] ${store} not purged:`, error);
    }
  }
}
