/** The table of operations as a queue: each room's operations in their order, one at a time. */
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

/** What own changes of messages work on: the rows that show them, and the work of sending them. */
export interface OutboxData {
  readonly db: ChatDatabase;
  readonly messages: MessageRepository;
  readonly rooms: RoomRepository;
  readonly queue: OperationQueue;
}

/** Kinds whose client id names a message; it may be its room's last. */
export const MESSAGE_OP_TYPES: readonly OperationType[] = ["send_message", "send_file", "send_transfer", "send_poll"];

/** What is written after a file waits so long for it: a photo comes first, but nobody is silenced by a film. */
const FILE_LEAD_MS = 15_000;

/** A file that is uploaded already is not uploaded again. */
const initialStatusOf = ({ type }: Pick<Operation, "type">) => (type === "send_file" ? "uploading" : "pending");

/** An attempt that is still to come was made by a clock that has been put back since. */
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
   * it; and edits of a skipped or failed message. Any other message waits up to `FILE_LEAD_MS` for the file.
   */
  private async headOf(
    roomId: string,
    failed: readonly string[],
    uploads: readonly OperationOf<"send_file">[],
    connectedSince: number,
  ): Promise<PendingOp | undefined> {
    const late = new Set([...failed, ...uploads.map(({ clientId }) => clientId)]);
    const stepsAside = ({ id, clientId, type, payload }: PendingOp) => {
      const isLate =
        (type === "edit_message" && late.has(payload.eventId)) ||
        (type === "send_message" && uploads.some((upload) => upload.clientId === payload.replyToEventId)) ||
        ((type === "send_file" || type === "send_message") &&
          !!payload.batchId &&
          uploads.some((upload) => upload.payload.batchId === payload.batchId && upload.id! < id!));
      if (isLate) late.add(clientId);
      return isLate;
    };
    const head = await this.ofRoom(roomId)
      .and((op) => op.status === "syncing" || (op.status === "pending" && !stepsAside(op)))
      .first();
    if (head?.status !== "pending" || !MESSAGE_OP_TYPES.includes(head.type)) return head;
    const leads = uploads
      .filter((upload) => upload.roomId === roomId && upload.id! < head.id!)
      .map(({ createdAt }) => Math.max(createdAt, connectedSince))
      .filter((start) => start <= Date.now()) // else the clock has been put back since
      .map((start) => start + FILE_LEAD_MS);
    return { ...head, nextAttemptAt: Math.max(head.nextAttemptAt, ...leads) };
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

  /** Those that nobody has begun yet, so that they can still be replaced. */
  async waiting<T extends OperationType>(roomId: string, type: T): Promise<OperationOf<T>[]> {
    return (await operationsOf(this.db, roomId, type)).filter(({ status }) => status !== "syncing");
  }

  /** Adds an operation behind those of its room, whatever the device's clock says. The outbox sees it by itself. */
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
   * Takes the oldest operation that is due in a room without one in progress; else tells when the next is due. The operation
   * still names the time of its last attempt, if one may have got out. Files could be uploaded since `connectedSince`.
   */
  async claim(busyRooms: ReadonlySet<string>, connectedSince: number): Promise<ClaimResult> {
    return this.db.transaction("rw", this.db.pendingOps, async () => {
      const now = Date.now();
      const free = (await this.roomIds()).filter((roomId) => !busyRooms.has(roomId));
      const uploading = this.db.pendingOps.where("status").equals("uploading");
      const uploads = (await uploading.toArray()) as OperationOf<"send_file">[];
      const failed = (await this.db.pendingOps.where("status").equals("failed").toArray()).map((op) => op.clientId);
      const all = await Promise.all(free.map((roomId) => this.headOf(roomId, failed, uploads, connectedSince)));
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
   * At a start: puts operations back that were in progress when a page went away, and returns how many. What waits is due at
   * once: its time comes from a clock that may have been put right since.
   */
  async startOver(): Promise<number> {
    let stranded = 0;
    await this.db.pendingOps
      .where("status")
      .anyOf("uploading", "pending", "syncing")
      .modify((op) => {
        if (op.status === "syncing") stranded++;
        op.status = initialStatusOf(op);
        op.nextAttemptAt = 0;
      });
    return stranded;
  }

  /**
   * For the tab that leads: puts operations back that nobody works on, and returns how many. Another tab may have begun one just
   * as it lost the lead, and left it.
   */
  async requeueOrphans(activeRooms: ReadonlySet<string>): Promise<number> {
    return this.db.pendingOps
      .where("status")
      .equals("syncing")
      .and(({ roomId }) => !activeRooms.has(roomId))
      .modify({ status: "pending", nextAttemptAt: 0 });
  }

  /** Whether there is anything left to do, also by another tab. */
  async isWaiting(): Promise<boolean> {
    return (await this.db.pendingOps.where("status").notEqual("failed").count()) > 0;
  }

  /** The same without files that are still to be uploaded. */
  async hasTexts(): Promise<boolean> {
    return (await this.db.pendingOps.where("status").anyOf("pending", "syncing").count()) > 0;
  }

  async ofClient(clientId: string, type?: OperationType): Promise<PendingOp[]> {
    const ops = await this.db.pendingOps.where("clientId").equals(clientId).toArray();
    return type ? ops.filter((op) => op.type === type) : ops;
  }

  /** Makes operations due at once, with all their tries. */
  async restart(ops: readonly PendingOp[]): Promise<void> {
    const fresh = { retries: 0, nextAttemptAt: 0, errorMessage: undefined };
    for (const op of ops) await this.db.pendingOps.update(op.id!, { ...fresh, status: initialStatusOf(op) });
  }
}
