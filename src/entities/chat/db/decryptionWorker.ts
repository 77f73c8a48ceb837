/**
 * Retries events that could not be decrypted when they arrived, mostly because keys were missing. Each has a job in the
 * database, which survives a reload. One tab works on the jobs at a time.
 */
import { liveQuery, type Subscription } from "dexie";
import { cryptoTrace } from "#entities/chat/crypto/index";
import { isDatabaseClosedError } from "#shared/lib/storage/closedDatabase";
import { sleep } from "#shared/lib/async/timeout";
import type { ChatDatabase } from "./database";
import { DECRYPT_RETRY_FAST_DELAYS_MS, addDecryptionJobs } from "./decryptionJobs";
import { refreshLast } from "./lastMessage";
import type { EventWriter } from "./eventWriter";
import type { RawEvent } from "./writeEdits";
import type { DecryptionJob } from "./rows";

/** The delays after the fourth and later failures. */
const DECRYPT_RETRY_SLOW_DELAYS_MS = [30_000, 120_000, 600_000, 3_600_000];
const RETRY_DELAYS_MS = [...DECRYPT_RETRY_FAST_DELAYS_MS, ...DECRYPT_RETRY_SLOW_DELAYS_MS];
const MAX_ATTEMPTS = RETRY_DELAYS_MS.length + 1;
const JOBS_PER_TICK = 20;
const MAX_SLEEP_MS = 60_000;
const SCHEDULE_RETRY_MS = 30_000;
/** After a failure of the database, such as a full disk. */
const ERROR_RETRY_MS = 3000;

interface RoomDecrypter {
  decryptEvent(raw: RawEvent): Promise<{ body: string }>;
}

export type GetDecrypter = (roomId: string) => Promise<RoomDecrypter | null | undefined>;

type Attempt = { job: DecryptionJob } & ({ raw: RawEvent; body: string } | { error: unknown });

const dueNow = () => ({ status: "queued", attempts: 0, nextAttemptAt: Date.now() }) as const;

const delayAfter = (failures: number) => RETRY_DELAYS_MS[failures - 1] * (1 + Math.random() * 0.2);

export class DecryptionWorker {
  private timer: ReturnType<typeof setTimeout> | undefined;
  private schedule: Subscription | undefined;
  private isRunning = false;
  /** Whether jobs may have become due since they were last requested. */
  private mayBeDue = false;
  /** Whether jobs may be marked as in progress although no tab works on them. */
  private hasOrphans = false;
  private isLeader = true;
  private isDisposed = false;

  constructor(
    private readonly db: ChatDatabase,
    private readonly getDecrypter: GetDecrypter,
    private readonly writer: Pick<EventWriter, "writeDecrypted">,
  ) {}

  /** This tab has become the leader, and works on the jobs of all tabs. */
  start(): void {
    this.isLeader = true;
    this.hasOrphans = true;
    this.watchSchedule();
    void this.tick();
  }

  private watchSchedule(): void {
    if (this.isDisposed) return;
    this.schedule?.unsubscribe();
    this.schedule = liveQuery(() => this.nextDueAt()).subscribe({
      next: (dueAt) => this.wakeAt(dueAt),
      error: (error) => {
        console.warn("[decryption] schedule not readable:", error);
        this.timer = setTimeout(() => this.watchSchedule(), SCHEDULE_RETRY_MS);
      },
    });
  }

  private async nextDueAt(): Promise<number | undefined> {
    const jobs = await Promise.all(["queued", "waiting"].map((status) => this.withStatus(status).first()));
    const times = jobs.flatMap((job) => job?.nextAttemptAt ?? []);
    return times.length ? Math.min(...times) : undefined;
  }

  private wakeAt(dueAt?: number): void {
    clearTimeout(this.timer);
    if (dueAt === undefined || this.isDisposed) return;
    const wake = () => (Date.now() < dueAt ? this.wakeAt(dueAt) : void this.tick());
    this.timer = setTimeout(wake, Math.min(Math.max(dueAt - Date.now(), 0), MAX_SLEEP_MS));
  }

  /** Another tab has become the leader. */
  stop(): void {
    this.isLeader = false;
    clearTimeout(this.timer);
    this.schedule?.unsubscribe();
  }

  dispose(): void {
    this.isDisposed = true;
    this.stop();
  }

  /** Jobs with a status that are due by a time, the earliest first. */
  private withStatus(status: string, dueBy = Infinity) {
    return this.db.decryptionQueue
      .where("[status+nextAttemptAt]")
      .between([status, -Infinity], [status, dueBy], true, true);
  }

  async enqueue(eventId: string, roomId: string, encryptedBody: string): Promise<void> {
    const { decryptionQueue } = this.db;
    await this.db.transaction("rw", decryptionQueue, async () =>
      addDecryptionJobs(this.db, [{ eventId, roomId, encryptedBody }]),
    );
  }

  /** Runs until no job is due. */
  async tick(): Promise<void> {
    this.mayBeDue = true;
    if (this.isRunning) return;
    this.isRunning = true;
    while (this.mayBeDue && this.isLeader) {
      this.mayBeDue = false;
      try {
        if (this.hasOrphans) await this.recoverOrphanedProcessing();
        const jobs = await this.claim();
        if (!jobs.length) continue;
        this.mayBeDue = true;
        await this.work(jobs);
      } catch (error) {
        if (isDatabaseClosedError(error)) break;
        console.error("[decryption] tick failed:", error);
        this.hasOrphans = true;
        this.mayBeDue = true;
        await sleep(ERROR_RETRY_MS);
      }
    }
    this.isRunning = false;
  }

  /** Takes new jobs before retries, and returns the newest events first. */
  private async claim(): Promise<DecryptionJob[]> {
    const { decryptionQueue } = this.db;
    return this.db.transaction("rw", decryptionQueue, async () => {
      const now = Date.now();
      const first = await this.withStatus("queued", now).limit(JOBS_PER_TICK).toArray();
      const repeated = await this.withStatus("waiting", now)
        .limit(JOBS_PER_TICK - first.length)
        .toArray();
      const jobs = [...first, ...repeated];
      await decryptionQueue.bulkUpdate(jobs.map(({ id }) => ({ key: id!, changes: { status: "processing" } })));
      return jobs.sort((a, b) => b.createdAt - a.createdAt || b.id! - a.id!);
    });
  }

  private async work(jobs: readonly DecryptionJob[]): Promise<void> {
    const attempts: Attempt[] = [];
    for (const job of jobs) attempts.push({ job, ...(await this.decrypt(job.roomId, job.encryptedBody)) });
    await this.db.changeMessages(async () => {
      for (const attempt of attempts) {
        try {
          await this.commit(attempt);
        } catch (error) {
          console.error("[decryption] commit failed for", attempt.job.eventId, error);
          await this.fail(attempt.job, error); // otherwise it would stay in progress forever
        }
      }
    });
  }

  private async decrypt(roomId: string, body: string): Promise<{ raw: RawEvent; body: string } | { error: unknown }> {
    try {
      const raw = JSON.parse(body) as RawEvent;
      const decrypter = await this.getDecrypter(roomId);
      if (!decrypter) throw new Error("Room crypto not available");
      return { raw, body: (await decrypter.decryptEvent(raw)).body };
    } catch (error) {
      return { error };
    }
  }

  private async commit(attempt: Attempt): Promise<void> {
    const { job } = attempt;
    if ("error" in attempt) return this.fail(job, attempt.error);
    const isStored = await this.writer.writeDecrypted(job.roomId, attempt.raw, attempt.body);
    if (!isStored) await this.fail(job, new Error("message row not yet persisted"));
  }

  private async fail({ id, eventId, roomId, attempts: earlier }: DecryptionJob, error: unknown): Promise<void> {
    const attempts = earlier + 1;
    const isDead = attempts >= MAX_ATTEMPTS;
    const lastError = error instanceof Error ? error.message : String(error);
    cryptoTrace("retry:fail", { eventId, roomId, attempts, isDead, error: lastError });
    await this.db.decryptionQueue.update(id!, {
      status: isDead ? "dead" : "waiting",
      attempts,
      nextAttemptAt: isDead ? 0 : Date.now() + delayAfter(attempts),
      lastError,
    });
    if (!isDead) return;
    const message = await this.db.messages.where("eventId").equals(eventId).first();
    if (!message) return;
    await this.db.messages.update(message.localId!, { decryptionStatus: "failed" });
    await refreshLast(this.db, message.localId!);
  }

  /** For a message that the user wants to retry. */
  async decryptMessageNow(eventId: string): Promise<boolean> {
    const message = await this.db.messages.where("eventId").equals(eventId).first();
    if (!message?.encryptedBody) return false;
    const result = await this.decrypt(message.roomId, message.encryptedBody);
    return "body" in result && this.writer.writeDecrypted(message.roomId, result.raw, result.body);
  }

  /** Retries all events of a room now, also those given up, since its keys may have arrived. Returns how many. */
  async retryForRoom(roomId: string): Promise<number> {
    return await this.db.decryptionQueue
      .where("roomId")
      .equals(roomId)
      .filter(({ status }) => status !== "processing")
      .modify(dueNow());
  }

  async retryAllWaiting(): Promise<void> {
    await this.db.decryptionQueue.where("status").anyOf("queued", "waiting").modify({ nextAttemptAt: Date.now() });
  }

  /** Retries the newest event of each room now, since the room list shows it. Returns how many. */
  async recoverLatestStuckMessages(): Promise<number> {
    const latest = new Map<string, DecryptionJob>();
    const jobsWithStatus = (status: string) => this.db.decryptionQueue.where({ status }).toArray();
    for (const job of (await Promise.all(["queued", "waiting"].map(jobsWithStatus))).flat())
      if (job.createdAt >= (latest.get(job.roomId)?.createdAt ?? 0)) latest.set(job.roomId, job);
    const changes = dueNow();
    await this.db.decryptionQueue.bulkUpdate([...latest.values()].map(({ id }) => ({ key: id!, changes })));
    return latest.size;
  }

  /** Queues jobs again whose page was closed, or whose result could not be stored. */
  private async recoverOrphanedProcessing(): Promise<void> {
    const count = await this.db.decryptionQueue
      .where("status")
      .equals("processing")
      .modify({ status: "queued", nextAttemptAt: Date.now() });
    this.hasOrphans = false;
    if (count) console.info(`[decryption] recovered ${count} orphaned processing job(s)`);
  }
}
