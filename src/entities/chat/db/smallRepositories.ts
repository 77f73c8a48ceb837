/** Access to the smaller tables. */
import type { StoredChannel } from "#entities/platform/channels/index";
import type { ChatDatabase } from "./database";
import type { CallProvider, LocalUser } from "./rows";

/** Which voice messages the user has played. */
export class ListenedRepository {
  constructor(private readonly db: ChatDatabase) {}

  async markListened(messageId: string): Promise<void> {
    await this.db.listenedMessages.put({ messageId });
  }

  async isListened(messageId: string): Promise<boolean> {
    return !!(await this.db.listenedMessages.get(messageId));
  }

  async getListenedSet(messageIds: readonly string[]): Promise<Set<string>> {
    if (!messageIds.length) return new Set();
    const marks = await this.db.listenedMessages.bulkGet([...messageIds]);
    return new Set(marks.flatMap((mark) => mark?.messageId ?? []));
  }
}

/** Keeps results of contact searches for an hour. Errors of the database are ignored. */
export class SearchCacheRepository {
  constructor(
    private readonly db: ChatDatabase,
    private readonly lifetimeMs = 3_600_000,
  ) {}

  async get<T>(query: string): Promise<T | null> {
    const key = normalized(query);
    const entry = key && (await this.db.searchCache.get(key).catch(() => undefined));
    if (!entry) return null;
    if (entry.expiresAt >= Date.now()) return entry.results as T;
    void this.db.searchCache.delete(key).catch(() => undefined);
    return null;
  }

  async put(query: string, results: unknown): Promise<void> {
    const entry = { query: normalized(query), results, expiresAt: Date.now() + this.lifetimeMs };
    if (entry.query) await this.db.searchCache.put(entry).catch(() => undefined);
  }

  async clear(): Promise<void> {
    await this.db.searchCache.clear().catch(() => undefined);
  }

  /** Deletes expired entries. Returns how many. */
  async garbageCollect(): Promise<number> {
    return this.db.searchCache
      .where("expiresAt")
      .below(Date.now())
      .delete()
      .catch(() => 0);
  }
}

const normalized = (query: string) => query.trim().toLowerCase();

/** The followed channels as last fetched, in the order of `syncOrder`. */
export class ChannelRepository {
  constructor(private readonly db: ChatDatabase) {}

  async getAll(): Promise<StoredChannel[]> {
    return this.db.channels.orderBy("syncOrder").toArray();
  }

  async replaceAll(channels: readonly StoredChannel[]): Promise<void> {
    await this.db.transaction("rw", this.db.channels, async () => {
      await this.db.channels.clear();
      await this.db.channels.bulkPut(channels);
    });
  }

  async clear(): Promise<void> {
    await this.db.channels.clear();
  }
}

export interface StoredAlias {
  alias: string;
  updatedAt: number;
}

/** The names that the user gives contacts. */
export class UserRepository {
  constructor(private readonly db: ChatDatabase) {}

  async getUser(address: string): Promise<LocalUser | undefined> {
    return this.db.users.get(address);
  }

  async upsertUser(user: LocalUser): Promise<void> {
    await this.db.users.put(user);
  }

  /** Keeps the row when the alias is removed, with the time of the removal. */
  async setAlias(address: string, alias: string | null, updatedAt = Date.now()): Promise<void> {
    await this.db.transaction("rw", this.db.users, async () => {
      const { localAlias: _, ...stored } = (await this.getUser(address)) ?? { name: "", updatedAt: 0, syncedAt: 0 };
      await this.db.users.put({ ...stored, address, ...(alias && { localAlias: alias }), aliasUpdatedAt: updatedAt });
    });
  }

  async getAliasUpdatedAt(address: string): Promise<number> {
    return (await this.getUser(address))?.aliasUpdatedAt ?? 0;
  }

  async getAllAliases(): Promise<Map<string, StoredAlias>> {
    const users = await this.db.users.filter(({ localAlias }) => !!localAlias).toArray();
    return new Map(
      users.map((user) => [user.address, { alias: user.localAlias!, updatedAt: user.aliasUpdatedAt ?? 0 }]),
    );
  }
}

/** The user's own call providers, offered when starting a call link. */
export class CallProvidersRepository {
  constructor(private readonly db: ChatDatabase) {}

  async toArray(): Promise<CallProvider[]> {
    return this.db.callProviders.toArray();
  }

  async add(provider: Omit<CallProvider, "id">): Promise<number> {
    return (await this.db.callProviders.add(provider))!;
  }

  async update(id: number, changes: Partial<CallProvider>): Promise<void> {
    await this.db.callProviders.update(id, changes);
  }

  async delete(id: number): Promise<void> {
    await this.db.callProviders.delete(id);
  }

  async clear(): Promise<void> {
    await this.db.callProviders.clear();
  }
}
