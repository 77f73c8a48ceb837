/**
 * Sends what waits in the chat database, in order, until the home server has it. Works in one tab at a time: the others
 * only add operations, and the working tab sees them. When it can't reach the server, one that can takes over; what the
 * first has begun may then be sent by both, with the same transaction id. Nothing has to be started.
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
import { isWanted, markEdit } from "./edits";
import { MESSAGE_OP_TYPES, OperationQueue, type OutboxData } from "./operationQueue";
import { retryDelay } from "./retryDelay";
import type { GetRoomCrypto } from "./chooseCrypto";
import { FileRefusedError, isRefusal, isRefusedForSize, NOT_CONNECTED_MS, transientRetryDelay } from "./sendFailures";
import { sendOperation, type Sender } from "./sendOperation";
import { undoOperation } from "./undoOperation";
import { MAX_FILE_BYTES } from "./uploadFile";
import { Uploads } from "./uploads";

const MAX_ROOMS_IN_FLIGHT = 3;
const WATCHDOG_MS = 30_000;
/** How long work may wait before this tab asks whether the one that leads can do it, and before it asks again. */
const PATIENCE_MS = 1000;
const ASK_AGAIN_MS = 5000;
const START_CHECK_MS = 50;
/** Why an operation has failed that the user does not want to be sent, or that is too large. Only the user tries it again. */
const DECLINED = "declined";
/** A disk that is full may have room again in a moment. */
const STORE_AGAIN_MS = 1000;
/** Where the server takes few, whoever was turned away before is first when it takes the next: a long list holds up no other chat. */
const NEWCOMER_MS = 500;

/** A file to send: the rest of its payload is known once it is stored. */
type PayloadFor<T extends OperationType> = T extends "send_file"
  ? Omit<OperationPayloads[T], "attachmentId">
  : OperationPayloads[T];

type SubmittedType = "send_message" | "send_transfer" | "send_poll" | "send_file";

/** For browsers that store no files. */
type FileContent = Pick<File, "name" | "type" | "size"> & { content: ArrayBuffer };

/** An own message, the work of sending it, and its file. */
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
  /** Makes a room ready to receive a message: somebody may have to be invited again. */
  beforeSending?: (roomId: string) => Promise<void>;
  readonly queue: OperationQueue;
  /** This account's: an account switch gives the page another one. */
  private readonly service = getMatrixClientService();
  private readonly activeRooms = new Set<string>();
  private readonly running = new Set<Promise<void>>();
  private readonly uploads = new Uploads({
    onFailure: async (op, error) => {
      if (!this.leads || this.isOver) return;
      await this.noteFailure(op, error).catch((failure) => {
        this.report("upload not settled:", failure);
        return sleep(STORE_AGAIN_MS); // before it begins anew
      });
    },
    onEnd: () => this.processQueue(),
  });
  private online = true;
  private hasSeenFirstOnline = false;
  private leads = false;
  /** Counts how often the lead was won and lost. */
  private term = 0;
  /** Since when this tab can send; files have a lead from then on. */
  private sendingSince?: number;
  private disposed = false;
  private processing = false;
  private rekick = false;
  private scheduledAt = Infinity;
  private scheduledTimer?: ReturnType<typeof setTimeout>;
  private watchdogTimer?: ReturnType<typeof setInterval>;
  private readonly newOperations: Subscription;
  private readonly stepBack: () => void;

  constructor(
    readonly db: ChatDatabase,
    readonly messages: MessageRepository,
    readonly rooms: RoomRepository,
    private readonly getRoomCrypto: GetRoomCrypto,
  ) {
    this.queue = new OperationQueue(db);
    this.stepBack = runAsLeader(db.name, () => void this.lead(), {
      stop: () => this.follow(),
      isAble: () => (this.online && this.isConnected) || this.uploads.areRunning,
    });
    const countNew = () => db.pendingOps.where("status").anyOf("uploading", "pending").count();
    this.newOperations = liveQuery(countNew).subscribe({
      next: () => this.kickScheduler(this.leads ? 0 : PATIENCE_MS),
      error: (error) => this.report("watching the queue failed:", error),
    });
  }

  /** No other tab works on the operations now, so those in progress are left from a page that went away. */
  private async lead(): Promise<void> {
    const term = ++this.term;
    const isWanted = () => !this.disposed && term === this.term;
    // until that is stored, each of them would hold up its room
    while (isWanted() && !(await this.startOver())) await sleep(STORE_AGAIN_MS);
    if (!isWanted()) return;
    this.leads = true;
    this.watchdogTimer = setInterval(() => void this.watchdogCheck(), WATCHDOG_MS);
    this.processQueue();
  }

  private async startOver(): Promise<boolean> {
    try {
      const stranded = await this.queue.startOver();
      if (stranded) console.info(`[SyncEngine] Recovering ${stranded} stranded "syncing" ops`);
      return true;
    } catch (error) {
      this.report("recovery failed:", error);
      return false;
    }
  }

  /** Another tab leads now and has begun anew. What this one still hears of success counts, but no failure. */
  private follow(): void {
    this.term++;
    this.leads = false;
    clearInterval(this.watchdogTimer);
    this.uploads.abortAll();
    this.kickScheduler(PATIENCE_MS);
  }

  dispose(): void {
    this.disposed = true;
    this.online = this.leads = false;
    this.stepBack();
    clearTimeout(this.scheduledTimer);
    clearInterval(this.watchdogTimer);
    this.newOperations.unsubscribe();
    this.uploads.abortAll();
  }

  // Adding work

  /**
   * Stores an own message together with the work of sending it, and with its file: all or nothing. The views show the
   * message at once.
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

  /** The same for several that leave together. */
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

  /** May be called inside a transaction that covers the table `pendingOps`. */
  async enqueue<T extends OperationType>(
    type: T,
    roomId: string,
    payload: OperationPayloads[T],
    clientId?: string,
    maxRetries?: number,
  ): Promise<number> {
    return this.queue.add(roomId, { type, payload } as Operation, clientId, maxRetries);
  }

  // What the user and the network do to it

  setOnline(online: boolean): void {
    const isNews = !this.online || !this.hasSeenFirstOnline;
    this.online = online && !this.disposed;
    if (!this.online) this.sendingSince = undefined;
    if (!this.online || !isNews) return;
    this.hasSeenFirstOnline = true;
    this.retryAllFailed()
      .catch((error) => this.report("retryAllFailed on reconnect failed:", error))
      .finally(() => this.processQueue());
  }

  async retryAllFailed(): Promise<void> {
    const failed = await this.db.pendingOps.where("status").equals("failed").toArray();
    await this.retry(failed.filter(({ errorMessage }) => errorMessage !== DECLINED));
  }

  /** Sends a failed message again, with its file, or its new wording. False when nothing is left to send it with. */
  async retryMessage(clientId: string): Promise<boolean> {
    const message = await this.messages.getByClientId(clientId);
    const edits = message ? await this.queue.waiting(message.roomId, "edit_message") : [];
    const ownEdits = edits.filter(({ payload }) => [clientId, message!.eventId].includes(payload.eventId));
    const ops = [...(await this.queue.ofClient(clientId)), ...ownEdits];
    await this.retry(ops.filter((op) => op.status === "failed"));
    return ops.length > 0;
  }

  /** The room's encryption keys or the user's word have arrived: what waited or failed for want of them goes now. */
  async retryRoom(roomId: string): Promise<void> {
    const ops = await this.queue.ofRoom(roomId).toArray();
    const isStuck = (op: PendingOp) =>
      op.status === "failed" ? op.errorMessage !== DECLINED : op.status !== "syncing" && op.nextAttemptAt > 0;
    await this.retry(ops.filter(isStuck));
  }

  /** The user does not want the room's new readers to have what waits. */
  async declineRoom(roomId: string): Promise<void> {
    const ops = await this.queue.ofRoom(roomId).toArray();
    for (const op of ops) {
      const hasWords = MESSAGE_OP_TYPES.includes(op.type) || op.type === "edit_message";
      if (!hasWords || op.status === "failed") continue;
      if (op.status === "syncing") {
        await this.db.pendingOps.update(op.id!, { errorMessage: DECLINED }); // it gets out now or not at all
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
        if (type === "edit_message") await markEdit(this, op);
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

  // Working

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
      if (this.isConnected && this.leads) {
        const times = [await this.claimAll(), await this.uploads.beginDue(this.sender)];
        wakeAt = Math.min(...times.map((time) => time ?? Infinity));
      } else if (await this.queue.isWaiting()) {
        this.sendingSince = undefined;
        if (this.isConnected) await replaceUnableLeader(this.db.name);
        wakeAt = Date.now() + (this.isConnected ? ASK_AGAIN_MS : NOT_CONNECTED_MS);
      }
    } catch (error) {
      this.report("claiming failed:", error);
      wakeAt = Date.now() + STORE_AGAIN_MS;
    }
    this.processing = false;
    if (this.rekick) wakeAt = 0;
    this.rekick = false;
    if (wakeAt !== undefined && wakeAt < Infinity) this.kickScheduler(wakeAt - Date.now());
  }

  /** Starts all that can run now; returns when something else will be due. */
  private async claimAll(): Promise<number | undefined> {
    this.sendingSince ??= Date.now();
    while (this.leads && this.online && this.activeRooms.size < MAX_ROOMS_IN_FLIGHT) {
      const { op, ...later } = await this.queue.claim(this.activeRooms, this.sendingSince);
      if (!op) return "wakeAt" in later ? later.wakeAt : undefined;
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
   * Resolves when nothing is on its way to the server: all is sent, or has to wait. Uploads don't count. Right after a start
   * the connection or the lead may still be to come.
   */
  async finishSending(): Promise<void> {
    while (this.online) {
      const canSend = this.isConnected && this.leads;
      this.sendingSince = Infinity; // no text waits for a file any more
      if (canSend) await this.claimAll();
      if (this.running.size) await Promise.race(this.running);
      else if (canSend || !(await this.queue.hasTexts())) return;
      else await sleep(START_CHECK_MS);
    }
  }

  private async runClaimedOp(op: PendingOp): Promise<void> {
    try {
      await this.processClaimedOp(op);
    } catch (error) {
      this.report("op bookkeeping failed, releasing claim:", error);
      await this.release(op);
    }
  }

  /** Until that is stored, nothing else is sent to the room. */
  private async release({ id }: PendingOp): Promise<void> {
    while (this.leads && !this.isOver) {
      await sleep(STORE_AGAIN_MS);
      const storing = this.db.pendingOps.update(id!, { status: "pending", nextAttemptAt: 0 });
      if (await storing.then(() => true).catch(() => false)) return;
    }
  }

  private async processClaimedOp(op: PendingOp): Promise<void> {
    if (op.errorMessage === DECLINED) return await this.giveUp(op); // the page was closed before that attempt had failed
    try {
      await sendOperation(this.sender, op);
    } catch (error) {
      if (this.leads && !this.isOver) await this.noteFailure(op, error);
      return;
    }
    if (!this.disposed) await this.db.pendingOps.delete(op.id!);
  }

  private get sender(): Sender {
    const { db, messages, rooms, queue, service, getRoomCrypto, beforeSending } = this;
    return { db, messages, rooms, queue, service, getRoomCrypto, beforeSending };
  }

  private async noteFailure(op: PendingOp, error: unknown): Promise<void> {
    const stored = await this.db.pendingOps.get(op.id!);
    if (!stored) return; // nobody wants it any more
    const now = Date.now();
    const pause = transientRetryDelay(error, this.service.getSyncState());
    if (stored.errorMessage === DECLINED) {
      const lastAttemptAt = pause ? op.lastAttemptAt : now; // with other errors, it may have got out
      return await this.giveUp({ ...op, lastAttemptAt, errorMessage: DECLINED });
    }
    const isUpload = op.status === "uploading";
    const status = isUpload ? "uploading" : "pending";
    if (pause) {
      const nextAttemptAt = now + pause + (op.isUnsent ? 0 : NEWCOMER_MS);
      await this.db.pendingOps.update(op.id!, { status, nextAttemptAt, isUnsent: !op.lastAttemptAt });
      return;
    }
    const retries = op.retries + 1;
    const isFinal = isRefusedForSize(error) || (isRefusal(error) && (isUpload || !MESSAGE_OP_TYPES.includes(op.type)));
    if (retries < op.maxRetries && !isFinal) {
      const nextAttemptAt = now + retryDelay(retries);
      await this.db.pendingOps.update(op.id!, { status, retries, lastAttemptAt: now, nextAttemptAt });
      return;
    }
    console.warn(`[SyncEngine] ${op.type} given up:`, error);
    const isTooLarge = isRefusedForSize(error);
    const isForGood = isTooLarge && !(error instanceof FileRefusedError); // that may have been the line
    await this.giveUp({ ...op, retries, lastAttemptAt: now, errorMessage: isForGood ? DECLINED : String(error) });
    if (isTooLarge)
      useToast().toast(isUpload ? await this.fileLimitText(error) : translate("errors.send.textTooLong"), "error");
  }

  private async fileLimitText(error: unknown): Promise<string> {
    if (!(error instanceof MatrixError)) return translate("errors.send.fileRefused"); // a proxy's limit: nobody tells it
    const bytes = await this.service.getUploadLimit().catch(() => undefined);
    return translate("errors.send.fileTooLarge", { limit: Math.floor((bytes ?? MAX_FILE_BYTES) / 1024 ** 2) });
  }

  private async giveUp(op: PendingOp): Promise<void> {
    const words = await undoOperation(this, op);
    if (words) {
      await this.db.pendingOps.delete(op.id!);
      return toastFailure(words, op.errorMessage);
    }
    const { retries, lastAttemptAt, errorMessage } = op;
    await this.db.changeMessages(async () => {
      const message = MESSAGE_OP_TYPES.includes(op.type) ? await this.messages.getByClientId(op.clientId) : undefined;
      // The event may have come back through the sync, although its answer never did.
      if (message?.eventId && message.status === "synced") return this.db.pendingOps.delete(op.id!);
      if (op.type === "edit_message" && !(await isWanted(this, op))) return this.db.pendingOps.delete(op.id!);
      await this.db.pendingOps.update(op.id!, { status: "failed", retries, lastAttemptAt, errorMessage });
      if (message) await this.messages.markFailed(op.clientId);
      if (op.type !== "edit_message") return;
      await markEdit(this, op, true);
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

  /** Whether sending has a chance, and the client knows what got out before. */
  private get isConnected(): boolean {
    return this.service.isReady() && this.service.isUpToDate();
  }

  /** The account was left: what is not done stays as it is, for its next start. */
  private get isOver(): boolean {
    return this.disposed || !this.db.isOpen();
  }

  private report(what: string, error: unknown): void {
    if (!this.isOver) console.error(`[SyncEngine] ${what}`, error);
  }
}
