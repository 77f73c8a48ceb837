/** The same cache as one text in the browser's key-value storage, for hosts without an object database. */
import { takeWithinQuota } from "#shared/lib/storage/storageQuota";
import { unixTime } from "#entities/platform/sdk/shell";

interface CacheRecord {
  id: string;
  /** JSON. */
  message: string;
  /** Unix seconds. */
  cachedTo: number;
}

interface CacheImage {
  name: string;
  version: number;
  data: Record<string, Record<string, CacheRecord>>;
}

const SAVE_AFTER_MS = 5000;

/** The lasting storage where it can be written, else that of the session. */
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
  #image: CacheImage;
  #saving?: ReturnType<typeof setTimeout>;

  constructor(name: string, version: number) {
    this.#image = { name, version, data: {} };
  }

  async getdb(): Promise<void> {
    const { name, version } = this.#image;
    try {
      const stored: CacheImage | null = JSON.parse(this.#storage.getItem(name) ?? "null");
      if (stored?.version === version) this.#image = { name, version, data: stored.data ?? {} };
    } catch (error) {
      console.warn(`[cache] ${name} not read:`, error);
    }
    for (const store of Object.values(this.#image.data))
      for (const { id, cachedTo } of Object.values(store)) if (cachedTo <= unixTime()) delete store[id];
  }

  async set(store: string, lifetime: number, id: string, value: unknown): Promise<void> {
    const record = { id, message: JSON.stringify(value), cachedTo: unixTime() + lifetime };
    (this.#image.data[store] ??= {})[id] = record;
    this.#save();
  }

  async get(store: string, id: string): Promise<any> {
    const record = this.#image.data[store]?.[id];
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
    for (const id of ids) delete this.#image.data[store]?.[id];
    this.#save();
  }

  async clearAll(store: string): Promise<void> {
    this.#image.data[store] = {};
    this.#save();
  }

  /** Changes of the next seconds go out with the first. */
  #save(): void {
    if (this.#saving) return;
    this.#saving = setTimeout(() => {
      this.#saving = undefined;
      this.#write();
    }, SAVE_AFTER_MS);
  }

  /** What stays fresh for longest is kept, as far as there is room. */
  #forgetOldest(): void {
    const entries = Object.values(this.#image.data).flatMap((store) =>
      Object.values(store).map((record) => ({ store, record })),
    );
    const latest = entries.toSorted((a, b) => b.record.cachedTo - a.record.cachedTo);
    const kept = new Set(takeWithinQuota(latest, ({ record }) => JSON.stringify(record).length));
    for (const entry of latest) if (!kept.has(entry)) delete entry.store[entry.record.id];
  }

  #write(): void {
    this.#forgetOldest();
    try {
      this.#storage.setItem(this.#image.name, JSON.stringify(this.#image));
    } catch (error) {
      console.warn(`[cache] ${this.#image.name} not saved:`, error);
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
