/**
 * The chat database of one account: its rooms and messages, and work that continues after a reload.
 *
 * - The indexes `eventId` and `clientId` of messages are not unique. Before a message is inserted, an existing one has to be
 *   looked up in the same transaction.
 * - An own message has no `eventId` until the server has it. Until then only `clientId` finds it.
 * - `[roomId+timestamp]` lists a room's messages by time, those with equal times in the order of insertion.
 */
import { Dexie, type EntityTable, type Table } from "dexie";
import type { LocalMessage, LocalRoom } from "#entities/chat/types";
import type { StoredChannel } from "#entities/platform/channels/index";
import { offerReloadIfDatabasesLost } from "#shared/lib/storage/lostDatabases";
import { isQuotaError, reportFullStorage } from "#shared/lib/storage/fullStorage";
import type { PendingRelationsRow } from "./pendingRelations";
import type {
  Attachment,
  CallProvider,
  DecryptionJob,
  LocalUser,
  MediaCacheEntry,
  PendingOp,
  SearchCacheEntry,
  StoredAttachment,
  SyncStateEntry,
} from "./rows";
import { upgrades } from "./upgrades";

/** What each schema version changed; a version without an entry changed only data. */
const schemas: Record<number, Record<string, string>> = {
  1: {
    rooms: "id, updatedAt, membership",
    messages: "++localId, eventId, clientId, [roomId+timestamp], [roomId+status], senderId",
    users: "address, updatedAt",
    pendingOps: "++id, [roomId+createdAt], status",
    syncState: "key",
    attachments: "++id, messageLocalId, status",
  },
  2: { decryptionQueue: "++id, eventId, roomId, status, [status+nextAttemptAt]" },
  6: { rooms: "id, updatedAt, membership, isDeleted" },
  8: { listenedMessages: "messageId" },
  11: { searchCache: "query, expiresAt" },
  12: { pendingOps: "++id, [roomId+createdAt], status, clientId, [status+nextAttemptAt]" },
  13: { users: "address, updatedAt, aliasUpdatedAt" },
  14: { channels: "address, syncOrder, updatedAt" },
  15: { mediaCacheIndex: "mxc, accessedAt", mediaCacheBlobs: "mxc" },
  16: { mediaCacheIndex: "mxc, accessedAt, roomId, category" },
  17: { callProviders: "++id" },
  18: { earlyChanges: "eventId, roomId, updatedAt" },
  19: {
    messages: "++localId, eventId, clientId, [roomId+timestamp], [roomId+status], senderId, transferInfo.txId",
  },
};

/**
 * Raise this only if necessary, since an upgrade fails on a full disk. The next version is 21: some databases are at 20,
 * which changed only data.
 */
const SCHEMA_VERSION = 19;

export const chatDatabaseName = (address: string) => `merelin-chat-${address}`;

export class ChatDatabase extends Dexie {
  declare rooms: EntityTable<LocalRoom, "id">;
  declare messages: EntityTable<LocalMessage, "localId">;
  declare users: EntityTable<LocalUser, "address">;
  declare pendingOps: Table<PendingOp, number>;
  declare syncState: EntityTable<SyncStateEntry, "key">;
  declare attachments: EntityTable<Attachment, "id", StoredAttachment>;
  declare decryptionQueue: EntityTable<DecryptionJob, "id">;
  declare listenedMessages: EntityTable<{ messageId: string }, "messageId">;
  declare searchCache: EntityTable<SearchCacheEntry, "query">;
  declare channels: EntityTable<StoredChannel, "address">;
  declare mediaCacheIndex: EntityTable<MediaCacheEntry, "mxc">;
  declare mediaCacheBlobs: EntityTable<{ mxc: string; blob: Blob }, "mxc">;
  declare earlyChanges: EntityTable<PendingRelationsRow, "eventId">;
  declare callProviders: EntityTable<CallProvider, "id">;

  /** Deletes the decrypted texts and the cached files of one message, or without `message` those of the whole room. */
  onMessagesDeleted?: (roomId: string, message?: LocalMessage) => void;

  /** Deletes data that can be downloaded again. Resolves to false when there is none. */
  onQuotaExceeded?: () => Promise<boolean>;
  private freeingSpace?: Promise<boolean>;

  /** Opened by the first access. */
  constructor(readonly address: string) {
    super(chatDatabaseName(address), { cache: "disabled", indexedDB, IDBKeyRange });
    for (let number = 1; number <= SCHEMA_VERSION; number++) {
      const version = this.version(number).stores(schemas[number] ?? {});
      if (upgrades[number]) version.upgrade(upgrades[number]);
    }
    this.attachments.hook("reading", (row?: StoredAttachment) =>
      row?.localBlob instanceof ArrayBuffer
        ? { ...row, localBlob: new Blob([row.localBlob], { type: row.mimeType }) }
        : row,
    );
    // Another tab signs the account out. A write from this one must not create the database again.
    this.on("versionchange", ({ newVersion }) => {
      if (newVersion) return true;
      this.close();
      return false;
    });
  }

  /** Dexie calls this at the first access, and again after the browser has closed the database. */
  override open() {
    return super.open().catch((error: unknown) => {
      offerReloadIfDatabasesLost(error);
      throw error;
    });
  }

  /**
   * Runs `work` in one transaction over the messages and the tables that change with them. All code that adds or
   * deletes messages uses this. Calls can be nested: they share the outermost transaction.
   */
  changeMessages<T>(work: () => Promise<T>): Promise<T> {
    const { messages, rooms, pendingOps, attachments, decryptionQueue, earlyChanges, syncState } = this;
    const tables = [messages, rooms, pendingOps, attachments, decryptionQueue, earlyChanges, syncState];
    return this.transaction("rw", tables, async () => work()).catch((error: unknown) => {
      void this.freeSpace(error);
      throw error;
    });
  }

  /** The failed write is not repeated here: its caller does that, or the user. */
  private async freeSpace(error: unknown): Promise<void> {
    if (!isQuotaError(error)) return;
    this.freeingSpace ??= Dexie.ignoreTransaction(async () => (await this.onQuotaExceeded?.()) ?? false);
    const isFreed = await this.freeingSpace.catch(() => false);
    this.freeingSpace = undefined;
    if (!isFreed) reportFullStorage(error);
  }
}
