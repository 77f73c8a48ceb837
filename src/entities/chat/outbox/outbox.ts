/**
 * Sends the operations in the chat database to the home server, in order, and retries them until it has them. One tab, the
 * leader, does this for all. If it can't reach the server, another one takes over. Then both may send the same operation: that
 * is safe, since its transaction id stays the same.
 */
import { liveQuery, type Subscription } from "dexie";
import { MatrixError } from "matrix-js-sdk";
import {
  refreshLast,
  type ChatDatabase,
  type MessageRepository,
  type NewLocalMessage,
  type Operation,
  type OperationPayloads,
  type OperationType,
  type PendingOp,
  type RoomRepository,
} from "#entities/chat/db/index";
import { getMatrixClientService } from "#entities/chat/matrix/index";
import type { LocalMessage } from "#entities/chat/types";
import { translate } from "#shared/i18n/index";
import { toastFailure } from "#shared/lib/page/bugReportDialog";
import { replaceUnableLeader, runAsLeader } from "#shared/lib/async/leaderElection";
import { sleep } from "#shared/lib/async/timeout";
import { useToast } from "#shared/lib/page/toast";
import { isEditCurrent, setEditFailed } from "./edits";
import { MESSAGE_OP_TYPES, OperationQueue, type OutboxData } from "./operationQueue";
import { retryDelay } from "./retryDelay";
import type { GetRoomCrypto } from "./chooseCrypto";
import {
  FileRefusedError,
  isRefusal,
  isRefusedForSize,
  NOT_CONNECTED_RETRY_MS,
  transientRetryDelay,
} from "./sendFailures";
import { sendOperation, type Sender } from "./sendOperation";
import { undoOperation } from "./undoOperation";
import { MAX_FILE_SIZE_BYTES } from "./uploadFile";
import { Uploads } from "./uploads";

const MAX_ROOMS_IN_FLIGHT = 3;
const WATCHDOG_INTERVAL_MS = 30_000;
/** If operations wait for this long, another tab checks whether the leader is able to send them. */
const LEADER_CHECK_DELAY_MS = 1000;
const LEADER_CHECK_INTERVAL_MS = 5000;
const READY_CHECK_INTERVAL_MS = 50;
/**
 * The `errorMessage` of operations that the user does not want to send, or that are too large. Only the user can retry them.
 */
const DECLINED = "declined";
/** After a failed write to the database: a full disk may have space again soon. */
const STORE_RETRY_MS = 1000;
/**
 * Added to the delay of an operation that the server's rate limit rejects for the first time. Those rejected before go first,
 * so that many messages in one chat don't delay the others.
 */
const FIRST_REJECTION_DELAY_MS = 500;

/** The attachment's id is added when the file is stored. */
type PayloadFor<T extends OperationType> = T extends "send_file"
  ? Omit<OperationPayloads[T], "attachmentId">
  : OperationPayloads[T];

type SubmittedType = "send_message" | "send_transfer" | "send_poll" | "send_file";

/** For browsers that can't store a File. */
type FileContent = Pick<File, "name" | "type" | "size"> & { content: ArrayBuffer };

/** An own message with the operation that sends it, and its file. */
export type Submission<T extends SubmittedType = SubmittedType> = {
  [Type in T]: { message: NewLocalMessage; type: Type; payload: PayloadFor<Type>; file?: File | FileContent };
}[T];

export async function withContent(submission: Submission): Promise<Submission> {
  const { file } = submission;
  if (!file || "content" in file) return submission;
  const { name, type, size } = file;
  return { ...submission, file: { name, type, size, content: await file.arrayBuffer() } };
}

export class Outbox implements OutboxData {
  /** Prepares a room for a message, for instance by inviting the recipient again. */
  beforeSending?: (roomId: string) => Promise<void>;
  readonly queue: OperationQueue;
  /** The client of the outbox's own account, even after the page has switched to another one. */
  private readonly service = getMatrixClientService();
  private readonly activeRooms = new Set<string>();
  private readonly running = new Set<Promise<void>>();
  private readonly uploads = new Uploads({
    onFailure: async (op, error) => {
      if (!this.isLeader || this.isClosed) return;
      await this.handleFailure(op, error).catch((failure) => {
        this.report("failed upload not stored:", failure);
        return sleep(STORE_RETRY_MS); // before the next attempt
      });
    },
    onEnd: () => this.processQueue(),
  });
  private online = true;
  private hasSeenFirstOnline = false;
  private isLeader = false;
  /** Counts how often this tab has become the leader or ceased to be it. */
  private term = 0;
  /** Since when this tab can send. The time that messages wait for a file, `MAX_FILE_WAIT_MS`, begins then at the earliest. */
  private sendingSince?: number;
  private disposed = false;
  private processing = false;
  /** Whether the queue has to be processed again at the end of the current run. */
  private rekick = false;
  private scheduledAt = Infinity;
  private scheduledTimer?: ReturnType<typeof setTimeout>;
  private watchdogTimer?: ReturnType<typeof setInterval>;
  private readonly newOperations: Subscription;
  private readonly resign: () => void;

  constructor(
    readonly db: ChatDatabase,
    readonly messages: MessageRepository,
    readonly rooms: RoomRepository,
    private readonly getRoomCrypto: GetRoomCrypto,
  ) {
    this.queue = new OperationQueue(db);
    this.resign = runAsLeader(db.name, () => void this.becomeLeader(), {
      stop: () => this.becomeFollower(),
      isAble: () => (this.online && this.isConnected) || this.uploads.areRunning,
    });
    const countNew = () => db.pendingOps.where("status").anyOf("uploading", "pending").count();
    this.newOperations = liveQuery(countNew).subscribe({
      next: () => this.kickScheduler(this.isLeader ? 0 : LEADER_CHECK_DELAY_MS),
      error: (error) => this.report("watching the queue failed:", error),
    });
  }

  private async becomeLeader(): Promise<void> {
    const term = ++this.term;
    const isCurrent = () => !this.disposed && term === this.term;
    // an interrupted operation blocks its room until it is queued again
    while (isCurrent() && !(await this.requeueInterrupted())) await sleep(STORE_RETRY_MS);
    if (!isCurrent()) return;
    this.isLeader = true;
    this.watchdogTimer = setInterval(() => void this.watchdogCheck(), WATCHDOG_INTERVAL_MS);
    this.processQueue();
  }

  private async requeueInterrupted(): Promise<boolean> {
    try {
      const interrupted = await this.queue.requeueInterrupted();
      if (interrupted) console.info(`[SyncEngine] Recovering ${interrupted} stranded "syncing" ops`);
      return true;
    } catch (error) {
      this.report("recovery failed:", error);
      return false;
    }
  }

  /** Another tab is the leader now, and repeats what this one was sending. Successes here still count, failures don't. */
  private becomeFollower(): void {
    this.term++;
    this.isLeader = false;
    clearInterval(this.watchdogTimer);
    this.uploads.abortAll();
    this.kickScheduler(LEADER_CHECK_DELAY_MS);
  }

  dispose(): void {
    this.disposed = true;
    this.online = false;
    this.isLeader = false;
    this.resign();
    clearTimeout(this.scheduledTimer);
    clearInterval(this.watchdogTimer);
    this.newOperations.unsubscribe();
    this.uploads.abortAll();
  }

  // Adding work

  /**
   * Stores an own message with its operation and its file, in one transaction. The views show the message at once.
   */
  async submit<T extends SubmittedType>(
    message: NewLocalMessage,
    type: T,
    payload: PayloadFor<T>,
    file?: File,
  ): Promise<LocalMessage> {
    const [stored] = await this.submitAll([{ message, type, payload, file } as Submission]);
    return stored;
  }

  /** Stores several messages that are sent together. */
  async submitAll(submissions: readonly Submission[]): Promise<LocalMessage[]> {
    const inputs = submissions.map(({ message }) => message);
    return this.messages.createAll(inputs, async ({ localId, clientId }, index) => {
      const { message, type, payload, file } = submissions[index];
      const attachmentId =
        file &&
        (await this.db.attachments.add({
          messageLocalId: localId!,
          fileName: file.name,
          mimeType: message.fileInfo?.type ?? file.type,
          size: file.size,
          localBlob: "content" in file ? file.content : file,
          status: "local",
        }));
      const complete = { ...payload, ...(file && { attachmentId }) } as OperationPayloads[typeof type];
      await this.enqueue(type, message.roomId, complete, clientId);
    });
  }

  /** Can be called inside a transaction that includes the table `pendingOps`. */
  async enqueue<T extends OperationType>(
    type: T,
    roomId: string,
    payload: OperationPayloads[T],
    clientId?: string,
    maxRetries?: number,
  ): Promise<number> {
    return this.queue.add(roomId, { type, payload } as Operation, clientId, maxRetries);
  }

  // Retrying and cancelling

  setOnline(online: boolean): void {
    const hasReconnected = !this.online || !this.hasSeenFirstOnline;
    this.online = online && !this.disposed;
    if (!this.online) this.sendingSince = undefined;
    if (!this.online || !hasReconnected) return;
    this.hasSeenFirstOnline = true;
    this.retryAllFailed()
      .catch((error) => this.report("retryAllFailed on reconnect failed:", error))
      .finally(() => this.processQueue());
  }

  async retryAllFailed(): Promise<void> {
    const failed = await this.db.pendingOps.where("status").equals("failed").toArray();
    await this.retry(failed.filter(({ errorMessage }) => errorMessage !== DECLINED));
  }

  /** Retries a failed message, or its failed edits. Resolves to false if it has no operation to retry. */
  async retryMessage(clientId: string): Promise<boolean> {
    const message = await this.messages.getByClientId(clientId);
    const edits = message ? await this.queue.waiting(message.roomId, "edit_message") : [];
    const ownEdits = edits.filter(({ payload }) => [clientId, message!.eventId].includes(payload.eventId));
    const ops = [...(await this.queue.ofClient(clientId)), ...ownEdits];
    await this.retry(ops.filter((op) => op.status === "failed"));
    return ops.length > 0;
  }

  /** Sends what waited or failed in a room because encryption keys or the user's consent were missing. */
  async retryRoom(roomId: string): Promise<void> {
    const ops = await this.queue.ofRoom(roomId).toArray();
    const isStuck = (op: PendingOp) =>
      op.status === "failed" ? op.errorMessage !== DECLINED : op.status !== "syncing" && op.nextAttemptAt > 0;
    await this.retry(ops.filter(isStuck));
  }

  /** The user does not want to send the waiting messages to the room's new recipients. */
  async declineRoom(roomId: string): Promise<void> {
    const ops = await this.queue.ofRoom(roomId).toArray();
    for (const op of ops) {
      const hasContent = MESSAGE_OP_TYPES.includes(op.type) || op.type === "edit_message";
      if (!hasContent || op.status === "failed") continue;
      if (op.status === "syncing") {
        await this.db.pendingOps.update(op.id!, { errorMessage: DECLINED }); // the attempt in progress is the last one
        continue;
      }
      this.uploads.abort(op.clientId);
      await this.giveUp({ ...op, errorMessage: DECLINED });
    }
  }

  private async retry(ops: readonly PendingOp[]): Promise<void> {
    if (!ops.length) return;
    await this.db.changeMessages(async () => {
      await this.queue.restart(ops);
      for (const op of ops) {
        const { clientId, type } = op;
        if (type === "edit_message") await setEditFailed(this, op, false);
        const message = MESSAGE_OP_TYPES.includes(type) ? await this.messages.getByClientId(clientId) : undefined;
        if (message?.status !== "failed") continue;
        await this.messages.updateStatus({ clientId }, "pending");
        await refreshLast(this.db, message.localId!);
      }
    });
    this.processQueue();
  }

  async cancelMediaUpload(clientId: string): Promise<void> {
    this.uploads.abort(clientId);
    const ops = await this.queue.ofClient(clientId, "send_file");
    await this.db.pendingOps.bulkDelete(ops.map((op) => op.id!));
  }

  // Processing the queue

  processQueue(): void {
    this.kickScheduler(0);
  }

  private kickScheduler(delay: number): void {
    if (this.disposed || !this.online) return;
    if (this.processing) {
      this.rekick = true;
      return;
    }
    const due = Date.now() + Math.max(0, delay);
    if (this.scheduledAt <= due) return;
    clearTimeout(this.scheduledTimer);
    this.scheduledAt = due;
    this.scheduledTimer = setTimeout(() => {
      this.scheduledAt = Infinity;
      void this.processTick();
    }, due - Date.now());
  }

  private async processTick(): Promise<void> {
    if (this.disposed || this.processing || !this.online) return;
    this.processing = true;
    let wakeAt: number | undefined;
    try {
      if (this.isConnected && this.isLeader) {
        const times = [await this.claimAll(), await this.uploads.startDue(this.sender)];
        wakeAt = Math.min(...times.map((time) => time ?? Infinity));
      } else if (await this.queue.hasOperations()) {
        this.sendingSince = undefined;
        if (this.isConnected) await replaceUnableLeader(this.db.name);
        wakeAt = Date.now() + (this.isConnected ? LEADER_CHECK_INTERVAL_MS : NOT_CONNECTED_RETRY_MS);
      }
    } catch (error) {
      this.report("claiming failed:", error);
      wakeAt = Date.now() + STORE_RETRY_MS;
    }
    this.processing = false;
    if (this.rekick) wakeAt = 0;
    this.rekick = false;
    if (wakeAt !== undefined && wakeAt < Infinity) this.kickScheduler(wakeAt - Date.now());
  }

  /** Starts all operations that can run now. Resolves to the time when the next one is due. */
  private async claimAll(): Promise<number | undefined> {
    this.sendingSince ??= Date.now();
    while (this.isLeader && this.online && this.activeRooms.size < MAX_ROOMS_IN_FLIGHT) {
      const claimed = await this.queue.claim(this.activeRooms, this.sendingSince);
      if (!claimed.op) return claimed.wakeAt;
      const { op } = claimed;
      this.activeRooms.add(op.roomId);
      const run = this.runClaimedOp(op).finally(() => {
        this.activeRooms.delete(op.roomId);
        this.running.delete(run);
        this.processQueue();
      });
      this.running.add(run);
    }
    return undefined;
  }

  /**
   * Sends what can be sent now, before the account is closed. Does not wait for uploads. Right after a start, this waits until
   * the client is connected and this tab is the leader, or until another tab has sent everything.
   */
  async finishSending(): Promise<void> {
    while (this.online) {
      const canSend = this.isConnected && this.isLeader;
      this.sendingSince = Infinity; // texts no longer wait for files
      if (canSend) await this.claimAll();
      if (this.running.size) await Promise.race(this.running);
      else if (canSend || !(await this.queue.hasReadyOperations())) return;
      else await sleep(READY_CHECK_INTERVAL_MS);
    }
  }

  private async runClaimedOp(op: PendingOp): Promise<void> {
    try {
      await this.processClaimedOp(op);
    } catch (error) {
      this.report("op bookkeeping failed, releasing claim:", error);
      await this.releaseClaim(op);
    }
  }

  /** Queues an operation again whose result could not be stored. It blocks its room until then. */
  private async releaseClaim({ id }: PendingOp): Promise<void> {
    while (this.isLeader && !this.isClosed) {
      await sleep(STORE_RETRY_MS);
      const storing = this.db.pendingOps.update(id!, { status: "pending", nextAttemptAt: 0 });
      if (await storing.then(() => true).catch(() => false)) return;
    }
  }

  private async processClaimedOp(op: PendingOp): Promise<void> {
    if (op.errorMessage === DECLINED) return await this.giveUp(op); // declined during an attempt that a reload has interrupted
    try {
      await sendOperation(this.sender, op);
    } catch (error) {
      if (this.isLeader && !this.isClosed) await this.handleFailure(op, error);
      return;
    }
    if (!this.disposed) await this.db.pendingOps.delete(op.id!);
  }

  private get sender(): Sender {
    const { db, messages, rooms, queue, service, getRoomCrypto, beforeSending } = this;
    return { db, messages, rooms, queue, service, getRoomCrypto, beforeSending };
  }

  private async handleFailure(op: PendingOp, error: unknown): Promise<void> {
    const stored = await this.db.pendingOps.get(op.id!);
    if (!stored) return; // cancelled meanwhile
    const now = Date.now();
    const delay = transientRetryDelay(error, this.service.getSyncState());
    if (stored.errorMessage === DECLINED) {
      // after a transient error, this attempt doesn't count: it was rejected, or not sent at all
      const lastAttemptAt = delay ? op.lastAttemptAt : now;
      return await this.giveUp({ ...op, lastAttemptAt, errorMessage: DECLINED });
    }
    const isUpload = op.status === "uploading";
    const status = isUpload ? "uploading" : "pending";
    if (delay) {
      const nextAttemptAt = now + delay + (op.isUnsent ? 0 : FIRST_REJECTION_DELAY_MS);
      const isUnsent = op.isUnsent || !op.lastAttemptAt;
      // `claim` sets this time for other operations. One from before the clock was put back would make the upload due at once.
      const attempt = isUpload && { lastAttemptAt: now };
      await this.db.pendingOps.update(op.id!, { status, nextAttemptAt, isUnsent, ...attempt });
      return;
    }
    const retries = op.retries + 1;
    const isFinal = isRefusedForSize(error) || (isRefusal(error) && (isUpload || !MESSAGE_OP_TYPES.includes(op.type)));
    if (retries < op.maxRetries && !isFinal) {
      const nextAttemptAt = now + retryDelay(retries);
      await this.db.pendingOps.update(op.id!, { status, retries, lastAttemptAt: now, nextAttemptAt });
      return;
    }
    await this.giveUpAfter(error, { ...op, retries, lastAttemptAt: now });
  }

  private async giveUpAfter(error: unknown, op: PendingOp): Promise<void> {
    console.warn(`[SyncEngine] ${op.type} given up:`, error);
    const isTooLarge = isRefusedForSize(error);
    // after a `FileRefusedError`, an automatic retry may succeed: the connection may have been the cause
    const mayRetry = !isTooLarge || error instanceof FileRefusedError;
    await this.giveUp({ ...op, errorMessage: mayRetry ? String(error) : DECLINED });
    if (!isTooLarge) return;
    const isUpload = op.status === "uploading";
    useToast().toast(isUpload ? await this.fileLimitText(error) : translate("errors.send.textTooLong"), "error");
  }

  private async fileLimitText(error: unknown): Promise<string> {
    if (!(error instanceof MatrixError)) return translate("errors.send.fileRefused"); // a proxy's limit is not known
    const bytes = await this.service.getUploadLimit().catch(() => undefined);
    return translate("errors.send.fileTooLarge", { limit: Math.floor((bytes ?? MAX_FILE_SIZE_BYTES) / 1024 ** 2) });
  }

  private async giveUp(op: PendingOp): Promise<void> {
    const failureText = await undoOperation(this, op);
    if (failureText) {
      await this.db.pendingOps.delete(op.id!);
      return toastFailure(failureText, op.errorMessage);
    }
    const { retries, lastAttemptAt, errorMessage } = op;
    await this.db.changeMessages(async () => {
      const message = MESSAGE_OP_TYPES.includes(op.type) ? await this.messages.getByClientId(op.clientId) : undefined;
      // the sync may have returned the event although the request has failed
      if (message?.eventId && message.status === "synced") return this.db.pendingOps.delete(op.id!);
      if (op.type === "edit_message" && !(await isEditCurrent(this, op))) return this.db.pendingOps.delete(op.id!);
      await this.db.pendingOps.update(op.id!, { status: "failed", retries, lastAttemptAt, errorMessage });
      if (message) await this.messages.markFailed(op.clientId);
      if (op.type !== "edit_message") return;
      await setEditFailed(this, op, true);
      if (errorMessage !== DECLINED) toastFailure("bugReport.ctx.editMessage", errorMessage);
    });
  }

  private async watchdogCheck(): Promise<void> {
    try {
      const released = await this.queue.requeueOrphans(this.activeRooms);
      if (released) console.warn(`[SyncEngine] watchdog: releasing ${released} expired "syncing" claim(s)`);
      const waiting = await this.db.pendingOps.where("status").notEqual("failed").count();
      if (!waiting) return;
      if (!this.online && globalThis.navigator?.onLine) {
        console.warn(
          `[SyncEngine] watchdog: ${waiting} ops stuck while navigator.onLine=true, forcing setOnline(true)`,
        );
        this.setOnline(true);
      } else this.processQueue();
    } catch (error) {
      this.report("watchdog tick failed:", error);
    }
  }

  /** Whether the client is connected and has received all events. So it knows which messages have been sent already. */
  private get isConnected(): boolean {
    return this.service.isReady() && this.service.isUpToDate();
  }

  /** Whether the account was closed on this page. Its next start continues. */
  private get isClosed(): boolean {
    return this.disposed || !this.db.isOpen();
  }

  private report(what: string, error: unknown): void {
    if (!this.isClosed) console.error(`[SyncEngine] ${what}`, error);
  }
}
