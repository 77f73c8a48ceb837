/**
 * Uploads the files of messages outside the queue of their room, so that they don't block its texts. Once a file is uploaded,
 * the event that sends it is queued.
 */
import type { OperationOf, PendingOp } from "#entities/chat/db/index";
import { isDue } from "./operationQueue";
import { chooseCrypto } from "./chooseCrypto";
import type { Sender } from "./sendOperation";
import { uploadAttachment } from "./uploadFile";

const MAX_CONCURRENT = 2;

interface Listener {
  onFailure(op: PendingOp, error: unknown): Promise<void>;
  onEnd(): void;
}

export class Uploads {
  private readonly active = new Map<string, AbortController>();

  constructor(private readonly listener: Listener) {}

  get areRunning(): boolean {
    return this.active.size > 0;
  }

  /** Starts the uploads that are due, the oldest first. Resolves to the time when the next one is due. */
  async startDue(sender: Sender): Promise<number | undefined> {
    const waiting = (await sender.db.pendingOps.where("status").equals("uploading").toArray()) as UploadOp[];
    for (const op of waiting) {
      if (this.active.size >= MAX_CONCURRENT) return undefined;
      if (!this.active.has(op.clientId) && isDue(op, Date.now())) void this.run(sender, op);
    }
    const later = waiting.filter(({ clientId }) => !this.active.has(clientId)).map((op) => op.nextAttemptAt);
    return later.length ? Math.min(...later) : undefined;
  }

  private async run(sender: Sender, op: UploadOp): Promise<void> {
    const controller = new AbortController();
    this.active.set(op.clientId, controller);
    try {
      await upload(sender, op, controller);
      // does nothing if the message was deleted meanwhile
      await sender.db.pendingOps.update(op.id!, { status: "pending", retries: 0, nextAttemptAt: 0 });
    } catch (error) {
      if (!controller.signal.aborted) await this.listener.onFailure(op, error);
    } finally {
      this.active.delete(op.clientId);
      this.listener.onEnd();
    }
  }

  abort(clientId: string): void {
    this.active.get(clientId)?.abort();
  }

  abortAll(): void {
    for (const controller of this.active.values()) controller.abort();
  }
}

type UploadOp = OperationOf<"send_file">;

async function upload(sender: Sender, op: UploadOp, controller: AbortController): Promise<void> {
  const { db, messages, beforeSending } = sender;
  const { roomId, clientId, payload } = op;
  const message = await messages.getByClientId(clientId);
  if (message?.eventId && message.status === "synced") return; // the page was closed right after the event was sent
  const attachment = await db.attachments.get(payload.attachmentId);
  if (!attachment?.localBlob) throw new Error("Attachment blob not found");
  await beforeSending?.(roomId);
  const crypto = await chooseCrypto(sender, roomId, "syncSendFile upload");
  const showProgress = async (percent: number) => {
    // another tab may have deleted the message, or given up its upload
    if ((await db.pendingOps.get(op.id!))?.status === "uploading")
      await messages.updateUploadProgress(clientId, percent);
    else controller.abort();
  };
  await uploadAttachment(
    sender,
    attachment,
    crypto,
    controller,
    (percent) => void showProgress(percent).catch(() => {}),
  );
}
