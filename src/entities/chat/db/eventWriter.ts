/**
 * Writes the events of the home server into the database. Live messages and reactions are collected in batches, each of which
 * is written in one transaction.
 */
import { ENCRYPTED_PLACEHOLDER, type LocalMessage, type MessageDetails, type MessageType } from "#entities/chat/types";
import { applyPendingRelations } from "./applyPendingRelations";
import type { ChatDatabase } from "./database";
import { deleteMessage, deleteWithoutTrace } from "./deleteMessage";
import type { EventContext } from "./eventContext";
import { ExpiringMap } from "./expiringMap";
import { storeLinkPreview, type FetchPreview } from "./linkPreviews";
import { FOREIGN_CLIENT_ID, type MergeOutcome } from "./mergeMessages";
import type { MessageRepository } from "./messageRepository";
import { PendingRelations } from "./pendingRelations";
import { perfMark, perfMeasure } from "./perf";
import { ensureRoomExists, refreshLastMessages } from "./roomPreviews";
import type { RoomRepository } from "./roomRepository";
import { applyServerTimes, hasNewServerTime } from "./serverTimes";
import { StoredHistory } from "./storedHistory";
import { writeTransferProof } from "./transferProofs";
import type { IncomingReaction } from "./votesAndReactions";
import { WriteBuffer } from "./writeBuffer";
import { writeDecrypted } from "./writeDecrypted";
import { writeEdit, writeEdits } from "./writeEdits";
import { writePollEnd, writeVote } from "./writePolls";
import { addReactions } from "./writeReactions";

/** A message as the chat store has read it from an event. */
export interface IncomingMessage extends Omit<MessageDetails, "edited" | "uploadProgress"> {
  eventId: string;
  roomId: string;
  senderId: string;
  content: string;
  timestamp: number;
  type: MessageType;
  /** The event's transaction id. Only events sent from this device have one. */
  clientId?: string;
  deleted?: boolean;
  /** The sender wants no link preview. */
  noPreview?: boolean;
  /** The raw event, while the content is the placeholder for an undecrypted text. */
  encryptedRaw?: object;
  /** It is only decrypted once its room is shown. */
  isDecryptionDeferred?: boolean;
}

interface IncomingRedaction {
  redactedEventId: string;
  roomId: string;
  /** The sender of the redaction, if it asks for no "message deleted" in the chat. Only possible for own messages. */
  withoutTraceBy?: string;
}

/** Whether the content can never be stored, for instance because it is nested too deeply. */
const isUnstorable = (error: unknown) =>
  ["DataCloneError", "DataError", "RangeError"].includes((error as Error | undefined)?.name ?? "");

const roomsOf = (messages: readonly IncomingMessage[]) => new Set(messages.map(({ roomId }) => roomId));

/**
 * An event only changes messages of its own room, since its sender may lack the right to do so in another one. The methods
 * made with `bind` are functions in the files imported here.
 */
export class EventWriter implements EventContext {
  /** Called for each room with events that could not be stored. */
  onUnstored?: (roomId: string) => void;
  readonly history: StoredHistory;
  readonly pending: PendingRelations;
  readonly redacted = new ExpiringMap<string>();
  private readonly clearedAtTs = new Map<string, number>();
  private writeBuffer: WriteBuffer<IncomingMessage> | undefined;
  private reactionBuffer: WriteBuffer<IncomingReaction> | undefined;

  constructor(
    readonly db: ChatDatabase,
    readonly messages: MessageRepository,
    readonly rooms: RoomRepository,
    private readonly fetchPreview?: FetchPreview,
  ) {
    this.pending = new PendingRelations(db);
    this.history = new StoredHistory(db, (roomId) => this.getClearedAtTs(roomId) ?? 0);
  }

  private bind<Arguments extends unknown[], Result>(operation: (context: EventContext, ...args: Arguments) => Result) {
    return (...args: Arguments): Result => operation(this, ...args);
  }

  readonly writeEdit = this.bind(writeEdit);
  readonly writeEdits = this.bind(writeEdits);
  readonly writeDecrypted = this.bind(writeDecrypted);
  readonly writeVote = this.bind(writeVote);
  readonly writePollEnd = this.bind(writePollEnd);
  readonly writeTransferProof = this.bind(writeTransferProof);
  readonly delete = this.bind(deleteMessage);
  readonly ensureRoomExists = this.bind(ensureRoomExists);

  /** Messages up to this time are not stored. */
  setClearedAtTs(roomId: string, ts: number): void {
    this.clearedAtTs.set(roomId, ts);
  }

  getClearedAtTs(roomId: string): number | undefined {
    return this.clearedAtTs.get(roomId);
  }

  enableBatching(): void {
    void this.disposeBuffer();
    this.writeBuffer = new WriteBuffer((messages) => this.flushBatch(messages));
    this.reactionBuffer = new WriteBuffer((reactions) => this.flushReactions(reactions), {
      delayMs: 500,
      maxSize: 100,
    });
  }

  /** Writes the messages and reactions collected so far. */
  async flushWriteBuffer(): Promise<void> {
    await this.writeBuffer?.flushNow();
    await this.reactionBuffer?.flushNow();
  }

  /** Writes the collected messages and reactions, and ignores later ones. Called when the account is closed on this page. */
  async disposeBuffer(): Promise<void> {
    await Promise.all([this.writeBuffer?.dispose(), this.reactionBuffer?.dispose()]);
  }

  async writeMessageBuffered(message: IncomingMessage): Promise<void> {
    if (this.writeBuffer) this.writeBuffer.enqueue(message);
    else await this.writeMessage(message);
  }

  async writeMessage(message: IncomingMessage): Promise<MergeOutcome> {
    const [outcome] = await this.store([message]);
    if (outcome === "inserted") this.addLinkPreviews([message]);
    return outcome;
  }

  /**
   * Stores a page of history, or missed messages, together with their reactions. Leaves out messages that can never be stored,
   * and throws if the database fails.
   */
  async writeMessages(
    messages: readonly IncomingMessage[],
    reactions: readonly IncomingReaction[] = [],
  ): Promise<void> {
    if (!messages.length && !reactions.length) return;
    const store = async () => {
      await this.store(messages);
      await addReactions(this, reactions);
    };
    try {
      await (reactions.length ? this.db.changeMessages(store) : store());
    } catch (error) {
      const { unstored } = await this.storeOneByOne(messages, error);
      if (!unstored.every((failed) => isUnstorable(failed.error))) throw error;
      await addReactions(this, reactions);
    }
  }

  private async flushBatch(messages: readonly IncomingMessage[]): Promise<void> {
    perfMark("flush-batch:start");
    let outcomes: MergeOutcome[];
    try {
      outcomes = await this.store(messages);
    } catch (error) {
      if (!this.db.isOpen()) this.reportUnstored(messages);
      const tried = await this.storeOneByOne(messages, error);
      this.reportUnstored(tried.unstored.map(({ message }) => message));
      outcomes = tried.outcomes;
    }
    perfMark("flush-batch:end");
    perfMeasure("flush-batch", "flush-batch:start", "flush-batch:end");
    this.addLinkPreviews(messages.filter((_, i) => outcomes[i] === "inserted"));
  }

  /** After a failed batch: stores all messages except those that can't be stored. */
  private async storeOneByOne(messages: readonly IncomingMessage[], batchError: unknown) {
    if (!this.db.isOpen()) throw batchError;
    const outcomes: MergeOutcome[] = [];
    const unstored: { message: IncomingMessage; error: unknown }[] = [];
    for (const message of messages) {
      try {
        outcomes.push(...(await this.store([message])));
      } catch (error) {
        console.error("[EventWriter] failed to write message, skipping:", message.eventId, error);
        unstored.push({ message, error });
        outcomes.push("duplicate");
      }
    }
    return { outcomes, unstored };
  }

  private reportUnstored(items: readonly { roomId?: string }[]): void {
    for (const roomId of new Set(items.map((item) => item.roomId))) if (roomId) this.onUnstored?.(roomId);
  }

  private async store(messages: readonly IncomingMessage[]): Promise<MergeOutcome[]> {
    const uncleared = messages.filter(({ roomId, timestamp }) => timestamp > (this.getClearedAtTs(roomId) ?? 0));
    const outcomes = uncleared.length ? await this.db.changeMessages(() => this.insert(uncleared)) : [];
    for (const { roomId, eventId } of messages) this.history.markStored(roomId, eventId);
    if (uncleared.length) await applyPendingRelations(this, uncleared);
    const outcomeOf = new Map(uncleared.map((message, i) => [message, outcomes[i]]));
    return messages.map((message) => outcomeOf.get(message) ?? "duplicate");
  }

  /** Inserts messages, and updates the last messages of their rooms. Has to be called inside `ChatDatabase.changeMessages`. */
  private async insert(messages: readonly IncomingMessage[]): Promise<MergeOutcome[]> {
    const deferred = new Set(
      messages.flatMap(({ isDecryptionDeferred, eventId }) => (isDecryptionDeferred ? eventId : [])),
    );
    const rows = messages.map((message) => this.toLocalMessage(message));
    const outcomes = await this.messages.bulkInsert(rows, deferred);
    const changed = messages.filter((_, i) => outcomes[i] !== "duplicate");
    const added = new Set(messages.flatMap(({ eventId }, i) => (outcomes[i] === "inserted" ? eventId : [])));
    const storing = new Set(messages.map(({ eventId }) => eventId));
    await refreshLastMessages(this.db, [...roomsOf(messages)], roomsOf(changed), (room, newest) =>
      this.history.findUnrecordedGap(room, newest, storing, added),
    );
    return outcomes;
  }

  /** Corrects the times of stored messages. `times` has those of the server by event id. */
  async updateServerTimes(roomId: string, times: ReadonlyMap<string, number>): Promise<void> {
    await this.db.changeMessages(async () => {
      const rows = await this.messages.getByEventIds(roomId, [...times.keys()]);
      const moved = rows.filter((row) => hasNewServerTime(row, times.get(row.eventId!)!));
      if (!moved.length) return;
      await applyServerTimes(this.db, new Map(moved.map((row) => [row.localId!, times.get(row.eventId!)!])));
      await refreshLastMessages(this.db, [roomId], new Set([roomId]));
    });
  }

  toLocalMessage(message: IncomingMessage): LocalMessage {
    const { clientId, noPreview: _, encryptedRaw, isDecryptionDeferred: __, ...details } = message;
    const isUndecrypted = message.content === ENCRYPTED_PLACEHOLDER && !!encryptedRaw;
    return {
      ...details,
      clientId: clientId || FOREIGN_CLIENT_ID + message.eventId,
      status: "synced",
      version: 1,
      softDeleted: false,
      serverTs: message.timestamp,
      decryptionStatus: isUndecrypted ? "pending" : "ok",
      ...(isUndecrypted && { encryptedBody: JSON.stringify(encryptedRaw) }),
    };
  }

  private addLinkPreviews(messages: readonly IncomingMessage[]): void {
    for (const message of messages) if (!message.noPreview) this.addLinkPreview(this.toLocalMessage(message));
  }

  /** Does not wait for the preview. */
  addLinkPreview(message: LocalMessage): void {
    const isWanted = message.type === "text" && !message.linkPreview;
    if (isWanted && this.fetchPreview) void storeLinkPreview(this.db, this.fetchPreview, message);
  }

  async writeReaction(reaction: IncomingReaction): Promise<void> {
    if (this.reactionBuffer) this.reactionBuffer.enqueue(reaction);
    else await this.flushReactions([reaction]);
  }

  private async flushReactions(reactions: readonly IncomingReaction[]): Promise<void> {
    await this.writeBuffer?.flushNow(); // their messages have to be stored before
    try {
      await addReactions(this, reactions);
      for (const { roomId = "", eventId } of reactions) this.history.markStored(roomId, eventId);
    } catch (error) {
      this.reportUnstored(reactions);
      throw error;
    }
  }

  async writeRedaction({ redactedEventId, roomId, withoutTraceBy }: IncomingRedaction): Promise<void> {
    this.redacted.set(redactedEventId, roomId); // first, since the message may still be in the buffer
    await this.writeBuffer?.flushNow();
    if (withoutTraceBy) await deleteWithoutTrace(this, roomId, redactedEventId, withoutTraceBy);
    await this.delete(roomId, redactedEventId);
  }
}
