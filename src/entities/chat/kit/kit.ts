/** The chat database of the signed-in account with everything that works on it. One exists at a time. */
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
  HistoryGaps,
  ListenedRepository,
  MessageRepository,
  RoomRepository,
  SearchCacheRepository,
  UserRepository,
  type FetchPreview,
  type RawEvent,
  type StoredAlias,
} from "#entities/chat/db/index";
import { ownChanges } from "./ownChanges";
import { WriteAheadLog } from "./writeAheadLog";

const APP_READY_MS = 30_000;
const RECOVERY_DELAY_MS = 1000;
const ROOM_RETRY_MS = 500;
/** After a failure of the database, such as a full disk. */
const AGAIN_MS = 3000;
/** Greater files may not fit twice: the page asks before it is closed meanwhile. */
const MAX_NOTED_BYTES = 50_000_000;

/** Nothing for rooms that the client does not know. */
export type GetRoomCrypto = (roomId: string) => Promise<HcryptoRoom | null | undefined>;

export class ChatDbKit {
  readonly db: ChatDatabase;
  readonly messages: MessageRepository;
  readonly rooms: RoomRepository;
  readonly historyGaps: HistoryGaps;
  readonly channels: ChannelRepository;
  readonly users: UserRepository;
  readonly callProviders: CallProvidersRepository;
  readonly listened: ListenedRepository;
  readonly searchCache: SearchCacheRepository;
  readonly outbox: Outbox;
  readonly eventWriter: EventWriter;
  readonly decryptionWorker: DecryptionWorker;
  readonly own: WriteAheadLog<ReturnType<typeof ownChanges>>;
  /** Told of own messages before the database has them. `storing` fails when they can't be stored. */
  onSending?: (messages: readonly LocalMessage[], storing: Promise<unknown>) => void;

  private readonly service = getMatrixClientService();
  private readonly roomRetries = new Map<string, ReturnType<typeof setTimeout>>();
  private readonly ending = new AbortController();

  constructor(
    readonly address: string,
    private readonly getRoomCrypto: GetRoomCrypto,
    fetchPreview?: FetchPreview,
  ) {
    const db = (this.db = new ChatDatabase(address));
    this.messages = new MessageRepository(db, serverNow);
    this.rooms = new RoomRepository(db);
    this.historyGaps = new HistoryGaps(db);
    this.channels = new ChannelRepository(db);
    this.users = new UserRepository(db);
    this.callProviders = new CallProvidersRepository(db);
    this.listened = new ListenedRepository(db);
    this.searchCache = new SearchCacheRepository(db);
    this.eventWriter = new EventWriter(db, this.messages, this.rooms, fetchPreview);
    this.outbox = new Outbox(db, this.messages, this.rooms, getRoomCrypto);
    this.decryptionWorker = new DecryptionWorker(db, getRoomCrypto, this.eventWriter);
    const showFiles = () => this.messages.renewBlobUrls();
    this.own = new WriteAheadLog(db, ownChanges(this.outbox, this.eventWriter), showFiles);
    this.startWork();
  }

  private startWork(): void {
    const { signal } = this.ending;
    const start = () => {
      this.decryptionWorker.start();
      this.messages.renewBlobUrls().catch(this.report("waiting files not shown:"));
      void this.runDeferredRecovery();
    };
    const stepBack = runAsLeader(this.db.name, start, { stop: () => this.decryptionWorker.stop() });
    signal.addEventListener("abort", stepBack);
    globalThis.addEventListener?.(
      "online",
      () => void this.decryptionWorker.retryAllWaiting().catch(this.report("decryption retry failed:")),
      { signal },
    );
  }

  /** Puts in order what earlier runs left behind, once the first room list is shown. */
  private async runDeferredRecovery(): Promise<void> {
    await afterAppReady(APP_READY_MS);
    await new Promise((resolve) => setTimeout(resolve, RECOVERY_DELAY_MS));
    if (this.ending.signal.aborted) return;
    const { db, messages, rooms, searchCache, decryptionWorker, eventWriter, getRoomCrypto } = this;
    const tasks: [work: Promise<number | void>, found: string][] = [
      [messages.recoverStuckMedia(), "message(s) without a send operation marked as failed"],
      [messages.cleanupCancelledUploads(), "cancelled upload(s) deleted"],
      [messages.purgeCleared(), "cleared message(s) deleted"],
      [messages.emptyLaterQuotes(), "quotes of deleted messages"],
      [decryptionWorker.recoverLatestStuckMessages(), "latest stuck encrypted message(s) re-queued for decryption"],
      [
        healCrossDeviceMessages({ db, changes: eventWriter, getDecrypter: getRoomCrypto, fetchEvent: this.fetchEvent }),
        "cross-device messages",
      ],
      [rooms.garbageCollectTombstones(), "tombstoned room(s) deleted"],
      [searchCache.garbageCollect(), "expired search result(s) deleted"],
    ];
    for (const [work, found] of tasks) {
      work.then(
        (count) => void (count && console.info(`[local-db] Recovery: ${count} ${found}`)),
        this.report(`recovery failed (${found}):`),
      );
    }
  }

  private readonly fetchEvent = async (roomId: string, eventId: string) =>
    ((await this.service.fetchRoomEvent(roomId, eventId)) as RawEvent | null) ?? undefined;

  /** A database that was closed under running work is no failure. */
  private report(what: string) {
    return (error: unknown) => {
      if (!isDatabaseClosedError(error)) console.warn(`[local-db] ${what}`, error);
    };
  }

  /** Own messages stand in their conversation at once. All of them are stored, or none. */
  async send(...submissions: readonly Submission[]): Promise<LocalMessage[]> {
    const messages = submissions.map(({ message }, i) => this.messages.newMessage(message, i));
    const named = submissions.map((submission, i) => {
      const message = { ...submission.message, clientId: messages[i].clientId };
      return { ...submission, message } as Submission;
    });
    const bytes = named.reduce((sum, { file }) => sum + (file?.size ?? 0), 0);
    const store = (all: readonly Submission[]) =>
      bytes > MAX_NOTED_BYTES ? this.outbox.submitAll(all) : this.own.do("send", all);
    const storing = store(named).catch(async (error: unknown) => {
      if (!String(error).includes("Blob")) throw error;
      return store(await Promise.all(named.map(withContent))); // private windows of Safari store no files, only bytes
    });
    this.onSending?.(messages, storing);
    await storing;
    return messages;
  }

  /** The room was opened or its keys arrived: tries its undecrypted messages again, after a moment of quiet. */
  retryRoomDecryption(roomId: string, pause = ROOM_RETRY_MS): void {
    if (this.ending.signal.aborted) return;
    clearTimeout(this.roomRetries.get(roomId));
    const retry = () => {
      this.roomRetries.delete(roomId);
      this.decryptionWorker
        .retryForRoom(roomId)
        .then((waiting) => (waiting ? replaceUnableLeader(this.db.name) : undefined)) // the tab that leads may be asleep
        .catch((error: unknown) => {
          this.report("decryption retry failed:")(error);
          this.retryRoomDecryption(roomId, AGAIN_MS); // nobody else would: what is sealed waits for this alone
        });
    };
    this.roomRetries.set(roomId, setTimeout(retry, pause));
  }

  /** Ends all work. What was received is still written, to this account's database. */
  async dispose(): Promise<void> {
    this.ending.abort();
    for (const timer of this.roomRetries.values()) clearTimeout(timer);
    this.decryptionWorker.dispose();
    this.outbox.dispose();
    await Promise.all([this.own.dispose(), this.eventWriter.disposeBuffer()]);
  }
}

let current: ChatDbKit | undefined;

/**
 * The kit of the account, built unless it exists; that of another account is closed.
 * `forget` is told whose text and file may not be kept any longer: a deleted message, or without one all of a room.
 */
export function initChatDb(
  address: string,
  getRoomCrypto: GetRoomCrypto,
  forget?: ChatDatabase["onMessagesDeleted"],
  fetchPreview?: FetchPreview,
): ChatDbKit {
  if (current?.address === address) return current;
  void closeChatDb();
  current = new ChatDbKit(address, getRoomCrypto, fetchPreview);
  current.db.onMessagesDeleted = forget;
  return current;
}

export const isChatDbReady = (): boolean => !!current;

export function getChatDb(): ChatDbKit {
  if (!current) throw new Error("[local-db] ChatDatabase not initialized. Call initChatDb() after login.");
  return current;
}

/** Takes the kit out of use at once; resolves when what it had received is written and its database is closed. */
async function release(): Promise<ChatDatabase | undefined> {
  const kit = current;
  current = undefined;
  await kit?.dispose();
  kit?.db.close();
  return kit?.db;
}

/** The account is left and stays on this device. */
export async function closeChatDb(): Promise<void> {
  await release();
}

/** For tests, after which nothing may stay. An account that signs out is wiped in `auth/wipeAccount.ts`. */
export async function deleteChatDb(): Promise<void> {
  await (await release())?.delete();
}

/** The contact names of an account, also before it is signed in. */
export async function readUserAliases(address: string): Promise<Map<string, StoredAlias>> {
  if (current?.address === address) return current.users.getAllAliases();
  const db = new ChatDatabase(address);
  try {
    return await new UserRepository(db).getAllAliases();
  } finally {
    db.close();
  }
}
