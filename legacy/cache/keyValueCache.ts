/** A cache in local storage, for browsers without IndexedDB. It has the same methods as the one in IndexedDB. */
import { takeWithinQuota } from "#shared/lib/storage/storageQuota";
import { unixTime } from "#entities/platform/sdk/shell";

interface CacheRecord {
  id: string;
  /** JSON. */
  message: string;
  /** Unix seconds. */
  cachedTo: number;
}

interface CacheSnapshot {
  name: string;
  version: number;
  data: Record<string, Record<string, CacheRecord>>;
}

const SAVE_DELAY_MS = 5000;

/** Session storage is the fallback if local storage is blocked. */
function usableStorage(): Storage {
  try {
    localStorage.setItem("t", "1");
    return localStorage;
  } catch {
    return sessionStorage;
  }
}

export class ResoursesDB {
  readonly #storage = usableStorage();
  #snapshot: CacheSnapshot;
  #saving?: ReturnType<typeof setTimeout>;

  constructor(name: string, version: number) {
    this.#snapshot = { name, version, data: {} };
  }

  async getdb(): Promise<void> {
    const { name, version } = this.#snapshot;
    try {
      const stored: CacheSnapshot | null = JSON.parse(this.#storage.getItem(name) ?? "null");
      if (stored?.version === version) this.#snapshot = { name, version, data: stored.data ?? {} };
    } catch (error) {
      console.warn(`[cache] ${name} not read:`, error);
    }
    for (const store of Object.values(this.#snapshot.data))
      for (const { id, cachedTo } of Object.values(store)) if (cachedTo <= unixTime()) delete store[id];
  }

  async set(store: string, lifetime: number, id: string, value: unknown): Promise<void> {
    const record = { id, message: JSON.stringify(value), cachedTo: unixTime() + lifetime };
    (this.#snapshot.data[store] ??= {})[id] = record;
    this.#save();
  }

  async get(store: string, id: string): Promise<any> {
    const record = this.#snapshot.data[store]?.[id];
    if (!record) throw "empty3";
    try {
      return readValue(record);
    } catch (failure) {
      await this.clear(store, id);
      throw failure;
    }
  }

  async clear(store: string, id: string): Promise<void> {
    await this.clearMany(store, [id]);
  }

  async clearMany(store: string, ids: string[]): Promise<void> {
    for (const id of ids) delete this.#snapshot.data[store]?.[id];
    this.#save();
  }

  async clearAll(store: string): Promise<void> {
    this.#snapshot.data[store] = {};
    this.#save();
  }

  /** Combines all changes within a few seconds. */
  #save(): void {
    if (this.#saving) return;
    this.#saving = setTimeout(() => {
      this.#saving = undefined;
      this.#write();
    }, SAVE_DELAY_MS);
  }

  /** Frees space by removing the entries that expire first. */
  #removeOldest(): void {
    const entries = Object.values(this.#snapshot.data).flatMap((store) =>
      Object.values(store).map((record) => ({ store, record })),
    );
    const latest = entries.toSorted((a, b) => b.record.cachedTo - a.record.cachedTo);
    const kept = new Set(takeWithinQuota(latest, ({ record }) => JSON.stringify(record).length));
    for (const entry of latest) if (!kept.has(entry)) delete entry.store[entry.record.id];
  }

  #write(): void {
    this.#removeOldest();
    try {
      this.#storage.setItem(this.#snapshot.name, JSON.stringify(this.#snapshot));
    } catch (error) {
      console.warn(`[cache] ${this.#snapshot.name} not saved:`, error);
    }
  }
}

function readValue({ message, cachedTo }: CacheRecord): unknown {
  if (!message) throw "empty1";
  if (cachedTo <= unixTime()) throw "delete";
  try {
    return JSON.parse(message);
  } catch {
    throw "empty2";
  }
}
