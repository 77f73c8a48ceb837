/** Own messages on their way to the home server. */
import type { FileInfo, LocalMessage, LocalStatus, MessageDetails, MessageType } from "#entities/chat/types";
import type { ChatDatabase } from "./database";
import { emptiedQuote, isDeletedMessage } from "./displayMessage";
import { lastMessageOf, refreshLast } from "./lastMessage";
import { MessageReader } from "./messageReader";
import { placeAsServer } from "./serverOrder";

export interface NewLocalMessage extends Pick<
  MessageDetails,
  | "replyTo"
  | "forwardedFrom"
  | "transferInfo"
  | "pollInfo"
  | "callLinkInfo"
  | "fileInfo"
  | "linkPreview"
  | "uploadProgress"
> {
  roomId: string;
  /** Own chain address. */
  senderId: string;
  content: string;
  type?: MessageType;
  localBlobUrl?: string;
  /** Given by who must know the message again after the page was closed. */
  clientId?: string;
}

/**
 * The reason of a deletion that no line tells of. It takes back the edits of a deleted message, and the second event of one that
 * got out twice: the browser repeats a request by itself when its connection ends, and the server may have forgotten the first.
 */
export const WITHOUT_TRACE = "m.merelin.without_trace";

/** Answers stand below what they answer, although the clocks differ a little; by more than this, the clock decides. */
const CLOCK_TOLERANCE_MS = 5000;
const KEYS_AT_ONCE = 100;

export class OwnMessages extends MessageReader {
  /** `serverNow`: the home server's clock, by which all messages are ordered. */
  constructor(
    db: ChatDatabase,
    private readonly serverNow: () => number = Date.now,
  ) {
    super(db);
  }

  /**
   * Stores an own message and shows it as its room's last. What `alsoStore` writes (the outbox operation that sends the
   * message, the file that goes with it) is stored together with it or not at all; it may wait for nothing but the database.
   */
  async createLocal(
    input: NewLocalMessage,
    alsoStore?: (message: LocalMessage) => Promise<unknown>,
  ): Promise<LocalMessage> {
    const [message] = await this.createAll([input], alsoStore);
    return message;
  }

  /** The same for several that belong together: all of them are stored, or none. */
  async createAll(
    inputs: readonly NewLocalMessage[],
    alsoStore?: (message: LocalMessage, index: number) => Promise<unknown>,
  ): Promise<LocalMessage[]> {
    const messages = inputs.map((input, index) => this.newMessage(input, index));
    await this.db.changeMessages(async () => {
      for (const [index, message] of messages.entries()) {
        await this.putLast(message);
        await alsoStore?.(message, index);
      }
    });
    return messages;
  }

  newMessage(input: NewLocalMessage, index = 0): LocalMessage {
    return {
      ...input,
      type: input.type ?? "text",
      eventId: null,
      clientId: input.clientId ?? crypto.randomUUID(),
      timestamp: this.serverNow() + index,
      status: "pending",
      version: 1,
      softDeleted: false,
      decryptionStatus: "ok",
    };
  }

  /** Inside a transaction. */
  private async putLast(message: LocalMessage): Promise<void> {
    const room = await this.db.rooms.get(message.roomId);
    const { timestamp: now } = message;
    const clearedAt = room?.clearedAtTs ?? 0; // whatever is not later counts as cleared, and goes
    const afterLast = Math.max(room?.lastMessageTimestamp ?? 0, clearedAt) + 1;
    if (now <= clearedAt || (afterLast > now && afterLast < now + CLOCK_TOLERANCE_MS)) message.timestamp = afterLast;
    const quoted = message.replyTo && (await this.getByClientId(message.replyTo.id));
    if (quoted?.eventId) message.replyTo = { ...message.replyTo!, id: quoted.eventId }; // sent since the answer was begun
    if (quoted && isDeletedMessage(quoted)) message.replyTo = emptiedQuote(message.replyTo!);
    await this.emptyQuotesOfDeleted([message]);
    message.localId = await this.db.messages.add(message);
    await this.db.rooms.update(message.roomId, {
      ...lastMessageOf(message),
      lastMessageReaction: null,
      updatedAt: message.timestamp,
    });
  }

  /** What a new message quotes may have been deleted since the quote was made. */
  protected async emptyQuotesOfDeleted(messages: readonly LocalMessage[]): Promise<void> {
    const replies = messages.filter(({ replyTo }) => replyTo?.content);
    const quoted = await this.getOfAnyRoom(replies.map(({ replyTo }) => replyTo!.id));
    const deleted = new Set(quoted.filter(isDeletedMessage).map(({ eventId }) => eventId));
    for (const message of replies)
      if (deleted.has(message.replyTo!.id)) message.replyTo = emptiedQuote(message.replyTo!);
  }

  async updateStatus(message: { eventId?: string; clientId?: string }, status: LocalStatus): Promise<void> {
    const { eventId, clientId } = message;
    if (eventId) await this.db.messages.where("eventId").equals(eventId).modify({ status });
    else if (clientId) await this.db.messages.where("clientId").equals(clientId).modify({ status });
  }

  async markFailed(clientId: string): Promise<void> {
    await this.db.changeMessages(async () => {
      const message = await this.getByClientId(clientId);
      if (message) await this.fail(message);
    });
  }

  private async fail(message: LocalMessage): Promise<void> {
    await this.db.messages.update(message.localId!, { status: "failed", uploadProgress: undefined });
    await refreshLast(this.db, message.localId!);
  }

  async updateUploadProgress(clientId: string, uploadProgress: number): Promise<void> {
    await this.db.messages.where("clientId").equals(clientId).modify({ uploadProgress });
  }

  /** The home server has the message as `eventId`. */
  async confirmSent(clientId: string, eventId: string): Promise<void> {
    await this.db.changeMessages(async () => {
      const message = await this.getByClientId(clientId);
      if (message) await this.confirm(message, eventId, { serverTs: message.serverTs ?? this.serverNow() });
    });
  }

  /** The same for a message with a file, whose stored bytes are no longer needed here. */
  async confirmMediaSent(clientId: string, eventId: string, fileInfo: FileInfo, _roomId: string): Promise<void> {
    await this.db.changeMessages(async () => {
      const message = await this.getByClientId(clientId);
      if (!message) return;
      const serverTs = message.serverTs ?? this.serverNow();
      const sent = { serverTs, fileInfo, uploadProgress: undefined, localBlobUrl: undefined };
      await this.confirm(message, eventId, sent);
    });
  }

  /**
   * Joins an own message with what the server knows of it, inside a transaction. The event may have arrived as a row of its
   * own (without its transaction id): that row goes, and what was done to it since is kept.
   */
  protected async confirm(message: LocalMessage, given: string, changes: Partial<LocalMessage>): Promise<void> {
    const eventId = message.eventId ?? given;
    if (eventId !== given) await this.queueRedaction(message.roomId, given, WITHOUT_TRACE);
    const copies = await this.db.messages.where("eventId").equals(eventId).toArray();
    const copy = copies.find(({ localId }) => localId !== message.localId);
    if (copy) await this.db.messages.delete(copy.localId!);
    const confirmed: Partial<LocalMessage> = { ...changes, ...(copy && laterChanges(copy)), eventId, status: "synced" };
    await this.db.messages.update(message.localId!, confirmed);
    await this.db.attachments.where("messageLocalId").equals(message.localId!).delete();
    await this.db.pendingOps
      .where("clientId")
      .equals(message.clientId)
      .filter(({ status }) => status !== "syncing") // that one is being completed by the outbox
      .delete();
    await refreshLast(this.db, message.localId!, message.clientId);
    // the server has no messages from the future: the device's clock was ahead
    const isAhead = message.timestamp > this.serverNow() + CLOCK_TOLERANCE_MS;
    const serverTime = copy?.timestamp ?? (isAhead ? this.serverNow() : undefined);
    if (serverTime) await placeAsServer(this.db, new Map([[message.localId!, serverTime]]));
    if (message.eventId) return;
    await this.renameInQuotes(message, eventId);
    if (isDeletedMessage(message)) await this.queueRedaction(message.roomId, eventId);
  }

  /** Answers that were written before it was sent know it by its client id. They go after it, so they are still waiting. */
  private async renameInQuotes({ roomId, clientId }: LocalMessage, eventId: string): Promise<void> {
    await this.pendingIn(roomId).modify((row) => {
      if (row.replyTo?.id !== clientId) return false;
      row.replyTo = { ...row.replyTo, id: eventId };
    });
  }

  /** For a message that got out although it was deleted before, or twice. */
  protected async queueRedaction(roomId: string, eventId: string, reason?: string): Promise<void> {
    await this.db.pendingOps.add({
      type: "delete_message",
      payload: { eventId, reason },
      roomId,
      status: "pending",
      retries: 0,
      maxRetries: 5,
      createdAt: Date.now(),
      clientId: crypto.randomUUID(),
      nextAttemptAt: 0,
    });
  }

  /**
   * Settles the messages that wait although the outbox has no operation for them: the page closed between two steps, or an
   * earlier version wrote them separately. Returns how many.
   */
  async recoverStuckMedia(maxAgeMs = 120_000): Promise<number> {
    const waits = ({ status }: LocalMessage) => status === "pending" || status === "syncing";
    const old = await this.ownOlderThan(maxAgeMs, "pending", "syncing");
    if (!old.length) return 0;
    return this.db.changeMessages(async () => {
      const rows = await this.db.messages.bulkGet(old.map(({ localId }) => localId!));
      const waiting = rows.filter((row) => row !== undefined).filter(waits); // some may be sent by now
      const clientIds = waiting.map(({ clientId }) => clientId);
      const operations = await this.db.pendingOps.where("clientId").anyOf(clientIds).toArray();
      const queued = new Set(operations.map(({ clientId }) => clientId));
      const stuck = waiting.filter(({ clientId }) => !queued.has(clientId));
      for (const message of stuck) {
        if (message.eventId) await this.confirm(message, message.eventId, {});
        else await this.fail(message);
      }
      return stuck.length;
    });
  }

  /**
   * Shows the files that wait for sending again: their object URLs ended with the page that made them. Earlier versions also
   * kept those that were sent, even when the message was deleted.
   */
  renewBlobUrls(): Promise<void> {
    return this.db.changeMessages(async () => {
      for (const { id, messageLocalId, localBlob } of await this.db.attachments.toArray()) {
        const status = (await this.db.messages.get(messageLocalId))?.status;
        const waits = status && !["synced", "delivered", "read"].includes(status);
        if (!waits) await this.db.attachments.delete(id!);
        const localBlobUrl = waits && localBlob ? URL.createObjectURL(localBlob) : undefined;
        await this.db.messages.update(messageLocalId, { localBlobUrl });
      }
    });
  }

  /** Deletes cancelled sends. Returns how many. */
  async cleanupCancelledUploads(maxAgeMs = 300_000): Promise<number> {
    const localIds = (await this.ownOlderThan(maxAgeMs, "cancelled")).map(({ localId }) => localId!);
    if (!localIds.length) return 0;
    await this.db.changeMessages(async () => {
      await this.db.messages.bulkDelete(localIds);
      await this.db.attachments.where("messageLocalId").anyOf(localIds).delete();
    });
    return localIds.length;
  }

  /** Found room by room through the index, since these are few among many messages, and bit by bit, so that others can write. */
  private async ownOlderThan(ageMs: number, ...statuses: LocalStatus[]): Promise<LocalMessage[]> {
    const roomIds = await this.db.rooms.toCollection().primaryKeys();
    const keys = roomIds.flatMap((roomId) => statuses.map((status) => [roomId, status]));
    const messages: LocalMessage[] = [];
    while (keys.length) {
      const some = keys.splice(0, KEYS_AT_ONCE);
      messages.push(...(await this.db.messages.where("[roomId+status]").anyOf(some).toArray()));
    }
    return messages.filter(({ timestamp }) => timestamp < this.serverNow() - ageMs);
  }
}

/** What others, or another device, did to the server's copy of an own message. */
function laterChanges(copy: LocalMessage): Partial<LocalMessage> {
  const { reactions, pollInfo, softDeleted, deleted, deletedAt, edited, content, lastEditTs, version } = copy;
  return {
    ...(reactions && { reactions }),
    ...(pollInfo && { pollInfo }),
    ...(isDeletedMessage(copy) && { softDeleted, deleted, deletedAt }),
    ...(edited && { edited, content, lastEditTs, version }),
  };
}
