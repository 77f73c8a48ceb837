/**
 * The chat database of one account: all that the views show of rooms and messages, and the work that outlives a page.
 *
 * - `eventId` and `clientId` of messages are not unique to the database: who inserts looks them up first, in the same
 *   transaction.
 * - A message without `eventId` is not found by event id, only by `clientId`.
 * - `[roomId+timestamp]` gives a room's messages in the order of time, equal times in the order of insertion.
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

/** The next one is 21: some databases are at 20, which changed only data. Each step has to write, and a full disk can't. */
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

  /** Told whose text and file may no longer be kept anywhere: a deleted message, or without one all of a room. */
  onMessagesDeleted?: (roomId: string, message?: LocalMessage) => void;

  /** Drops what can be had again; false when there is nothing of that kind. */
  onQuotaExceeded?: () => Promise<boolean>;
  private makingRoom?: Promise<boolean>;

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
    // Another tab signs the account out: what this one still writes must not bring the database back.
    this.on("versionchange", ({ newVersion }) => {
      if (newVersion) return true;
      this.close();
      return false;
    });
  }

  /** Called by the first access, and by the next one when the browser has closed the database. */
  override open() {
    return super.open().catch((error: unknown) => {
      offerReloadIfDatabasesLost(error);
      throw error;
    });
  }

  /**
   * Runs `work` in one transaction over the messages and all that changes with them. Everything that writes messages goes
   * through here, so such steps can be nested: the inner ones join the outermost.
   */
  changeMessages<T>(work: () => Promise<T>): Promise<T> {
    const { messages, rooms, pendingOps, attachments, decryptionQueue, earlyChanges, syncState } = this;
    const tables = [messages, rooms, pendingOps, attachments, decryptionQueue, earlyChanges, syncState];
    return this.transaction("rw", tables, async () => work()).catch((error: unknown) => {
      void this.makeRoom(error);
      throw error;
    });
  }

  /** Who writes tries again, or is asked to. */
  private async makeRoom(error: unknown): Promise<void> {
    if (!isQuotaError(error)) return;
    this.makingRoom ??= Dexie.ignoreTransaction(async () => (await this.onQuotaExceeded?.()) ?? false);
    const isMade = await this.makingRoom.catch(() => false);
    this.makingRoom = undefined;
    if (!isMade) reportFullStorage(error);
  }
}
