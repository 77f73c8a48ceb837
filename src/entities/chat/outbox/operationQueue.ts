/** The queue of operations in the database. Each room's operations run in order, one at a time. */
import { type Collection, Dexie } from "dexie";
import {
  operationsIn,
  operationsOf,
  type ChatDatabase,
  type MessageRepository,
  type Operation,
  type OperationOf,
  type OperationType,
  type PendingOp,
  type RoomRepository,
} from "#entities/chat/db/index";

/** For the functions that change own messages and queue the operations for them. */
export interface OutboxData {
  readonly db: ChatDatabase;
  readonly messages: MessageRepository;
  readonly rooms: RoomRepository;
  readonly queue: OperationQueue;
}

/** Operations that send a message. Their client id is that of the message. */
export const MESSAGE_OP_TYPES: readonly OperationType[] = ["send_message", "send_file", "send_transfer", "send_poll"];

/** Messages wait this long for earlier files. So most photos arrive in order, and a long video does not block the chat. */
const MAX_FILE_WAIT_MS = 15_000;

/** A file is uploaded before its event is sent. A retry does not repeat a finished upload. */
const initialStatusOf = ({ type }: Pick<Operation, "type">) => (type === "send_file" ? "uploading" : "pending");

/** If the last attempt lies in the future, the device's clock has been put back since: then the operation is due now. */
export const isDue = ({ nextAttemptAt, lastAttemptAt = 0 }: PendingOp, now: number): boolean =>
  !(nextAttemptAt > now) || lastAttemptAt > now;

type ClaimResult = { op: PendingOp } | { op?: undefined; wakeAt?: number };

export class OperationQueue {
  constructor(private readonly db: ChatDatabase) {}

  /** A room's operations in their order. */
  ofRoom(roomId: string): Collection<PendingOp, number> {
    return operationsIn(this.db, roomId);
  }

  /**
   * The next operation of a room. One that is in progress or waits for a retry blocks those behind it. While a file is
   * uploading, these are skipped: replies to it, which need its event id; the rest of its batch, which has to follow
   * it; and edits of a skipped or failed message. Any other message waits up to `MAX_FILE_WAIT_MS` for the file.
   */
  private async headOf(
    roomId: string,
    failed: readonly string[],
    uploads: readonly OperationOf<"send_file">[],
    connectedSince: number,
  ): Promise<PendingOp | undefined> {
    const delayed = new Set([...failed, ...uploads.map(({ clientId }) => clientId)]);
    const isSkipped = ({ id, clientId, type, payload }: PendingOp) => {
      const isEditOfDelayed = type === "edit_message" && delayed.has(payload.eventId);
      const isReplyToUpload =
        type === "send_message" && uploads.some((upload) => upload.clientId === payload.replyToEventId);
      const isLaterInBatch =
        (type === "send_file" || type === "send_message") &&
        !!payload.batchId &&
        uploads.some((upload) => upload.payload.batchId === payload.batchId && upload.id! < id!);
      const mustWait = isEditOfDelayed || isReplyToUpload || isLaterInBatch;
      if (mustWait) delayed.add(clientId); // so that its edits are skipped, too
      return mustWait;
    };
    const head = await this.ofRoom(roomId)
      .and((op) => op.status === "syncing" || (op.status === "pending" && !isSkipped(op)))
      .first();
    if (head?.status !== "pending" || !MESSAGE_OP_TYPES.includes(head.type)) return head;
    const waitingTimes = uploads
      .filter((upload) => upload.roomId === roomId && upload.id! < head.id!)
      .map(({ createdAt }) => Math.max(createdAt, connectedSince))
      .filter((start) => start <= Date.now()) // otherwise the clock has been put back since
      .map((start) => start + MAX_FILE_WAIT_MS);
    return { ...head, nextAttemptAt: Math.max(head.nextAttemptAt, ...waitingTimes) };
  }

  private async roomIds(): Promise<string[]> {
    const roomIds: string[] = [];
    const next = () =>
      this.db.pendingOps
        .where("[roomId+createdAt]")
        .above([roomIds.at(-1) ?? "", Dexie.maxKey])
        .first();
    for (let op = await next(); op; op = await next()) roomIds.push(op.roomId);
    return roomIds;
  }

  /** The room's operations of a type that are not in progress, so that they can still be changed. */
  async waiting<T extends OperationType>(roomId: string, type: T): Promise<OperationOf<T>[]> {
    return (await operationsOf(this.db, roomId, type)).filter(({ status }) => status !== "syncing");
  }

  /** Adds an operation behind those of its room, even if the device's clock was put back. The outbox observes the table. */
  async add(
    roomId: string,
    operation: Operation,
    clientId: string = crypto.randomUUID(),
    maxRetries = 5,
  ): Promise<number> {
    return this.db.transaction("rw", this.db.pendingOps, async () => {
      const last = await this.ofRoom(roomId).last();
      const createdAt = Math.max(Date.now(), last?.createdAt ?? 0);
      const start = { status: initialStatusOf(operation), retries: 0, nextAttemptAt: 0 } as const;
      return this.db.pendingOps.add({ ...operation, ...start, roomId, clientId, maxRetries, createdAt });
    });
  }

  /**
   * Takes the oldest operation that is due, in a room without one in progress. If there is none, returns when the next one is
   * due. The operation's `lastAttemptAt` is only set if the server may have received that attempt. `connectedSince`: since when
   * files can be uploaded.
   */
  async claim(busyRooms: ReadonlySet<string>, connectedSince: number): Promise<ClaimResult> {
    return this.db.transaction("rw", this.db.pendingOps, async () => {
      const now = Date.now();
      const freeRooms = (await this.roomIds()).filter((roomId) => !busyRooms.has(roomId));
      const uploading = this.db.pendingOps.where("status").equals("uploading");
      const uploads = (await uploading.toArray()) as OperationOf<"send_file">[];
      const failed = (await this.db.pendingOps.where("status").equals("failed").toArray()).map((op) => op.clientId);
      const all = await Promise.all(freeRooms.map((roomId) => this.headOf(roomId, failed, uploads, connectedSince)));
      const heads = all.filter((op) => op?.status === "pending") as PendingOp[];
      const due = heads.filter((op) => isDue(op, now)).sort((a, b) => a.id! - b.id!);
      if (!due.length) {
        return heads.length ? { wakeAt: Math.min(...heads.map((op) => op.nextAttemptAt)) } : {};
      }
      const { id, isUnsent, lastAttemptAt } = due[0];
      await this.db.pendingOps.update(id!, { status: "syncing", lastAttemptAt: now, isUnsent: false });
      return { op: { ...due[0], status: "syncing", lastAttemptAt: isUnsent ? undefined : lastAttemptAt } };
    });
  }

  /**
   * Queues operations again that were in progress when their page was closed, and returns how many. All operations become due
   * now, since the device's clock may have been corrected.
   */
  async requeueInterrupted(): Promise<number> {
    let interrupted = 0;
    await this.db.pendingOps
      .where("status")
      .anyOf("uploading", "pending", "syncing")
      .modify((op) => {
        if (op.status === "syncing") interrupted++;
        op.status = initialStatusOf(op);
        op.nextAttemptAt = 0;
      });
    return interrupted;
  }

  /**
   * Queues operations again that are marked as in progress although the leader does not run them, and returns how many. Another
   * tab may have started them just before it ceased to be the leader.
   */
  async requeueOrphans(activeRooms: ReadonlySet<string>): Promise<number> {
    return this.db.pendingOps
      .where("status")
      .equals("syncing")
      .and(({ roomId }) => !activeRooms.has(roomId))
      .modify({ status: "pending", nextAttemptAt: 0 });
  }

  /** Whether there are operations left, including those of other tabs. */
  async hasOperations(): Promise<boolean> {
    return (await this.db.pendingOps.where("status").notEqual("failed").count()) > 0;
  }

  /** Whether there are operations left, apart from files that are still being uploaded. */
  async hasReadyOperations(): Promise<boolean> {
    return (await this.db.pendingOps.where("status").anyOf("pending", "syncing").count()) > 0;
  }

  async ofClient(clientId: string, type?: OperationType): Promise<PendingOp[]> {
    const ops = await this.db.pendingOps.where("clientId").equals(clientId).toArray();
    return type ? ops.filter((op) => op.type === type) : ops;
  }

  /** Makes operations due now, and resets their retries. */
  async restart(ops: readonly PendingOp[]): Promise<void> {
    const fresh = { retries: 0, nextAttemptAt: 0, errorMessage: undefined };
    for (const op of ops) await this.db.pendingOps.update(op.id!, { ...fresh, status: initialStatusOf(op) });
  }
}
