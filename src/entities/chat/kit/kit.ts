/** The chat database of the signed-in account with all that reads and writes it. There is one at a time. */
import type { HcryptoRoom } from "#entities/chat/crypto/index";
import { getMatrixClientService, serverNow } from "#entities/chat/matrix/index";
import { Outbox, withContent, type Submission } from "#entities/chat/outbox/index";
import type { LocalMessage } from "#entities/chat/types";
import { afterAppReady } from "#shared/lib/loading/appReady";
import { isDatabaseClosedError } from "#shared/lib/storage/closedDatabase";
import { replaceUnableLeader, runAsLeader } from "#shared/lib/async/leaderElection";
import {
  CallProvidersRepository,
  ChannelRepository,
  ChatDatabase,
  DecryptionWorker,
  EventWriter,
  healCrossDeviceMessages,
  ListenedRepository,
  MessageRepository,
  RoomRepository,
  SearchCacheRepository,
  UserRepository,
  type FetchPreview,
  type RawEvent,
  type StoredAlias,
  type StoredHistory,
} from "#entities/chat/db/index";
import { ownChanges } from "./ownChanges";
import { WriteAheadLog } from "./writeAheadLog";

const APP_READY_MS = 30_000;
const RECOVERY_DELAY_MS = 1000;
const ROOM_RETRY_DELAY_MS = 500;
/** After an error of the database, such as a full disk. */
const ERROR_RETRY_MS = 3000;
/** Larger files are not logged, since there may be no space for a copy. The page warns before it is closed meanwhile. */
const MAX_LOGGED_BYTES = 50_000_000;

/** Resolves to null or undefined for rooms that the client does not know. */
export type GetRoomCrypto = (roomId: string) => Promise<HcryptoRoom | null | undefined>;

export class ChatDbKit {
  readonly db: ChatDatabase;
  readonly messages: MessageRepository;
  readonly rooms: RoomRepository;
  readonly history: StoredHistory;
  readonly channels: ChannelRepository;
  readonly users: UserRepository;
  readonly callProviders: CallProvidersRepository;
  readonly listened: ListenedRepository;
  readonly searchCache: SearchCacheRepository;
  readonly outbox: Outbox;
  readonly eventWriter: EventWriter;
  readonly decryptionWorker: DecryptionWorker;
  /** The user's changes of messages: see `ownChanges.ts`. */
  readonly own: WriteAheadLog<ReturnType<typeof ownChanges>>;
  /** Called with own messages before they are stored. `storing` rejects if that fails. */
  onSending?: (messages: readonly LocalMessage[], storing: Promise<unknown>) => void;

  private readonly service = getMatrixClientService();
  private readonly roomRetries = new Map<string, ReturnType<typeof setTimeout>>();
  private readonly closing = new AbortController();

  constructor(
    readonly address: string,
    private readonly getRoomCrypto: GetRoomCrypto,
    fetchPreview?: FetchPreview,
  ) {
    const db = new ChatDatabase(address);
    this.db = db;
    this.messages = new MessageRepository(db, serverNow);
    this.rooms = new RoomRepository(db);
    this.channels = new ChannelRepository(db);
    this.users = new UserRepository(db);
    this.callProviders = new CallProvidersRepository(db);
    this.listened = new ListenedRepository(db);
    this.searchCache = new SearchCacheRepository(db);
    this.eventWriter = new EventWriter(db, this.messages, this.rooms, fetchPreview);
    this.history = this.eventWriter.history;
    this.outbox = new Outbox(db, this.messages, this.rooms, getRoomCrypto);
    this.decryptionWorker = new DecryptionWorker(db, getRoomCrypto, this.eventWriter);
    const renewFileUrls = () => this.messages.renewBlobUrls();
    this.own = new WriteAheadLog(db, ownChanges(this.outbox, this.eventWriter), renewFileUrls);
    this.startWork();
  }

  private startWork(): void {
    const { signal } = this.closing;
    const start = () => {
      this.decryptionWorker.start();
      this.messages.renewBlobUrls().catch(this.report("unsent files not shown:"));
      void this.runDeferredRecovery();
    };
    const resign = runAsLeader(this.db.name, start, { stop: () => this.decryptionWorker.stop() });
    signal.addEventListener("abort", resign);
    globalThis.addEventListener?.(
      "online",
      () => void this.decryptionWorker.retryAllWaiting().catch(this.report("decryption retry failed:")),
      { signal },
    );
  }

  /** Cleans up after interrupted work of earlier pages, once the first room list is shown. */
  private async runDeferredRecovery(): Promise<void> {
    await afterAppReady(APP_READY_MS);
    await new Promise((resolve) => setTimeout(resolve, RECOVERY_DELAY_MS));
    if (this.closing.signal.aborted) return;
    const { db, messages, rooms, searchCache, decryptionWorker, eventWriter, getRoomCrypto } = this;
    const tasks: [work: Promise<number | void>, found: string][] = [
      [messages.recoverStuckMedia(), "message(s) without a send operation marked as failed"],
      [messages.cleanupCancelledUploads(), "cancelled upload(s) deleted"],
      [messages.purgeCleared(), "cleared message(s) deleted"],
      [messages.emptyLaterQuotes(), "quotes of deleted messages"],
      [decryptionWorker.recoverLatestStuckMessages(), "latest stuck encrypted message(s) re-queued for decryption"],
      [
        healCrossDeviceMessages({ db, writer: eventWriter, getDecrypter: getRoomCrypto, fetchEvent: this.fetchEvent }),
        "cross-device messages",
      ],
      [rooms.garbageCollectTombstones(), "tombstoned room(s) deleted"],
      [searchCache.garbageCollect(), "expired search result(s) deleted"],
    ];
    for (const [work, found] of tasks) {
      const logCount = (count: number | void) => {
        if (count) console.info(`[local-db] Recovery: ${count} ${found}`);
      };
      work.then(logCount, this.report(`recovery failed (${found}):`));
    }
  }

  private readonly fetchEvent = async (roomId: string, eventId: string) =>
    ((await this.service.fetchRoomEvent(roomId, eventId)) as RawEvent | null) ?? undefined;

  /** Logs an error, unless the database was closed during the work. */
  private report(what: string) {
    return (error: unknown) => {
      if (!isDatabaseClosedError(error)) console.warn(`[local-db] ${what}`, error);
    };
  }

  /** Shows own messages at once, and queues them for sending. All of them are stored, or none. */
  async send(...submissions: readonly Submission[]): Promise<LocalMessage[]> {
    const messages = submissions.map(({ message }, i) => this.messages.newMessage(message, i));
    const withIds = submissions.map((submission, i) => {
      const message = { ...submission.message, clientId: messages[i].clientId };
      return { ...submission, message } as Submission;
    });
    const bytes = withIds.reduce((sum, { file }) => sum + (file?.size ?? 0), 0);
    const store = (all: readonly Submission[]) =>
      bytes > MAX_LOGGED_BYTES ? this.outbox.submitAll(all) : this.own.run("send", all);
    const storing = store(withIds).catch(async (error: unknown) => {
      if (!String(error).includes("Blob")) throw error;
      return store(await Promise.all(withIds.map(withContent))); // private windows of Safari can't store files, only bytes
    });
    this.onSending?.(messages, storing);
    await storing;
    return messages;
  }

  /** Called when a room is opened or its keys arrive. Retries its undecrypted messages after a short delay. */
  retryRoomDecryption(roomId: string, delay = ROOM_RETRY_DELAY_MS): void {
    if (this.closing.signal.aborted) return;
    clearTimeout(this.roomRetries.get(roomId));
    const retry = () => {
      this.roomRetries.delete(roomId);
      this.decryptionWorker
        .retryForRoom(roomId)
        .then((waiting) => (waiting ? replaceUnableLeader(this.db.name) : undefined)) // the leader may be a suspended tab
        .catch((error: unknown) => {
          this.report("decryption retry failed:")(error);
          this.retryRoomDecryption(roomId, ERROR_RETRY_MS); // deferred messages are only decrypted from here
        });
    };
    this.roomRetries.set(roomId, setTimeout(retry, delay));
  }

  /** Ends all work. Actions that have begun are still carried out, and received events written to the database. */
  async dispose(): Promise<void> {
    this.closing.abort();
    for (const timer of this.roomRetries.values()) clearTimeout(timer);
    this.decryptionWorker.dispose();
    this.outbox.dispose();
    await Promise.all([this.own.dispose(), this.eventWriter.disposeBuffer()]);
  }
}

let current: ChatDbKit | undefined;

/**
 * Returns the account's kit, and creates it if necessary. The kit of another account is closed. For `deleteCopies` see
 * `ChatDatabase.onMessagesDeleted`.
 */
export function initChatDb(
  address: string,
  getRoomCrypto: GetRoomCrypto,
  deleteCopies?: ChatDatabase["onMessagesDeleted"],
  fetchPreview?: FetchPreview,
): ChatDbKit {
  if (current?.address === address) return current;
  void closeChatDb();
  current = new ChatDbKit(address, getRoomCrypto, fetchPreview);
  current.db.onMessagesDeleted = deleteCopies;
  return current;
}

export const isChatDbReady = (): boolean => !!current;

export function getChatDb(): ChatDbKit {
  if (!current) throw new Error("[local-db] ChatDatabase not initialized. Call initChatDb() after login.");
  return current;
}

/** Ends the use of the kit. Resolves once received events are written and the database is closed. */
async function release(): Promise<ChatDatabase | undefined> {
  const kit = current;
  current = undefined;
  await kit?.dispose();
  kit?.db.close();
  return kit?.db;
}

/** For an account that stays on this device. */
export async function closeChatDb(): Promise<void> {
  await release();
}

/** For tests. When an account signs out, `auth/wipeAccount.ts` deletes its data. */
export async function deleteChatDb(): Promise<void> {
  await (await release())?.delete();
}

/** The contact names of an account. It need not be signed in. */
export async function readUserAliases(address: string): Promise<Map<string, StoredAlias>> {
  if (current?.address === address) return current.users.getAllAliases();
  const db = new ChatDatabase(address);
  try {
    return await new UserRepository(db).getAllAliases();
  } finally {
    db.close();
  }
}
