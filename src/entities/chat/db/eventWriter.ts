/**
 * Writes the events of the home server into the database. Live messages and reactions are collected in batches, each of which is
 * written in one transaction.
 */
import {
  ENCRYPTED_PLACEHOLDER,
  type LocalMessage,
  type LocalRoom,
  type MessageDetails,
  type MessageType,
} from "#entities/chat/types";
import type { ChatDatabase } from "./database";
import { storeLinkPreview, type FetchPreview } from "./linkPreviews";
import { MessageChanges } from "./messageChanges";
import type { MessageRepository } from "./messageRepository";
import { perfMark, perfMeasure } from "./perf";
import type { RoomRepository } from "./roomRepository";
import { FOREIGN_CLIENT_ID, type MergeOutcome } from "./mergeMessages";
import type { IncomingReaction } from "./votesAndReactions";
import { hasNewServerTime, applyServerTimes } from "./serverTimes";
import { WriteBuffer } from "./writeBuffer";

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

export class EventWriter extends MessageChanges {
  /** Called for each room with events that could not be stored. */
  onUnstored?: (roomId: string) => void;
  private readonly clearedAtTs = new Map<string, number>();
  private writeBuffer: WriteBuffer<IncomingMessage> | undefined;
  private reactionBuffer: WriteBuffer<IncomingReaction> | undefined;

  constructor(
    db: ChatDatabase,
    messages: MessageRepository,
    rooms: RoomRepository,
    private readonly fetchPreview?: FetchPreview,
  ) {
    super(db, messages, rooms);
  }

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

  /** The same, when the account is closed on this page: later events are ignored. */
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
   * Stores a page of history, or missed messages, together with their reactions. Leaves out messages that can never be stored, and
   * throws if the database fails.
   */
  async writeMessages(
    messages: readonly IncomingMessage[],
    reactions: readonly IncomingReaction[] = [],
  ): Promise<void> {
    if (!messages.length && !reactions.length) return;
    const store = async () => {
      await this.store(messages);
      await this.addReactions(reactions);
    };
    try {
      await (reactions.length ? this.db.changeMessages(store) : store());
    } catch (error) {
      const { unstored } = await this.storeOneByOne(messages, error);
      if (!unstored.every((failed) => isUnstorable(failed.error))) throw error;
      await this.addReactions(reactions);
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

  /** Stores the others when one message can't be stored. */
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
    const outcomes = new Map<IncomingMessage, MergeOutcome>();
    const store = async () => {
      const deferred = new Set(
        uncleared.flatMap(({ isDecryptionDeferred, eventId }) => (isDecryptionDeferred ? eventId : [])),
      );
      const rows = uncleared.map((message) => this.toLocalMessage(message));
      const results = await this.messages.bulkInsert(rows, deferred);
      uncleared.forEach((message, i) => outcomes.set(message, results[i]));
      const changed = uncleared.filter((_, i) => results[i] !== "duplicate");
      const added = new Set(uncleared.flatMap(({ eventId }, i) => (results[i] === "inserted" ? eventId : [])));
      await this.refreshLastMessages([...roomsOf(uncleared)], roomsOf(changed), (room, newest) =>
        this.findUnknownGap(room, newest, new Set(uncleared.map(({ eventId }) => eventId)), added),
      );
    };
    if (uncleared.length) await this.db.changeMessages(store);
    for (const { roomId, eventId } of messages) this.gaplessRooms.confirmStored(roomId, [eventId]);
    if (uncleared.length) await this.applyPendingRelations(uncleared);
    return messages.map((message) => outcomes.get(message) ?? "duplicate");
  }

  /** Changes `joinedUpTo` of a room if messages may be missing before the new ones, or if that is ruled out. */
  private async findUnknownGap(
    { id, joinedUpTo, lastMessageEventId }: LocalRoom,
    newest: LocalMessage,
    storing: ReadonlySet<string>,
    added: ReadonlySet<string>,
  ): Promise<Pick<LocalRoom, "joinedUpTo"> | undefined> {
    // the first sync does this for thousands of rooms: those without a last message need no request
    if (!this.gaplessRooms.hasNoGap(id, storing))
      return joinedUpTo === undefined
        ? { joinedUpTo: lastMessageEventId ? await this.messages.getLastTimeOfOthers(id, {}, added) : 0 }
        : undefined;
    // another tab may have stored messages that this one has not received yet
    const isNewestKnown = joinedUpTo !== undefined && storing.has(newest.eventId ?? "");
    return isNewestKnown ? { joinedUpTo: undefined } : undefined;
  }

  /** Corrects the times of stored messages. `times` has those of the server by event id. */
  async updateServerTimes(roomId: string, times: ReadonlyMap<string, number>): Promise<void> {
    await this.db.changeMessages(async () => {
      const rows = await this.messages.getByEventIds(roomId, [...times.keys()]);
      const moved = rows.filter((row) => hasNewServerTime(row, times.get(row.eventId!)!));
      if (!moved.length) return;
      await applyServerTimes(this.db, new Map(moved.map((row) => [row.localId!, times.get(row.eventId!)!])));
      await this.refreshLastMessages([roomId], new Set([roomId]));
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
      isTraced: true,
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
      await this.addReactions(reactions);
      for (const { roomId = "", eventId } of reactions) this.gaplessRooms.confirmStored(roomId, [eventId]);
    } catch (error) {
      this.reportUnstored(reactions);
      throw error;
    }
  }

  async writeRedaction({ redactedEventId, roomId, withoutTraceBy }: IncomingRedaction): Promise<void> {
    this.redacted.set(redactedEventId, roomId); // first, since the message may still be in the buffer
    await this.writeBuffer?.flushNow();
    if (withoutTraceBy) await this.erase(roomId, redactedEventId, withoutTraceBy);
    await this.delete(roomId, redactedEventId);
  }

  /** Whether another message shows the same transfer with the same text. */
  private async hasCopy({ localId, transferInfo, content }: LocalMessage): Promise<boolean> {
    const rows = await this.db.messages.where("transferInfo.txId").equals(transferInfo!.txId).toArray();
    return rows.some((row) => row.localId !== localId && row.content === content);
  }

  /** Deletes a message so that nothing of it is shown. */
  private async erase(roomId: string, eventId: string, senderId: string): Promise<void> {
    await this.db.changeMessages(async () => {
      const message = await this.messages.getByEventId(eventId);
      if (message?.roomId !== roomId || message.senderId !== senderId) return;
      await this.messages.softDelete(eventId); // deletes its pending work too
      // The row of a transfer is kept, hidden from the timeline, so that no other message can show the same coins. A copy that was
      // sent twice need not be kept.
      if (message.transferInfo && !(await this.hasCopy(message)))
        await this.db.messages.update(message.localId!, { eventId: null });
      else await this.db.messages.delete(message.localId!);
      const [last] = await this.messages.getMessages(roomId, 1);
      if (last) await this.rooms.updateLastMessage(last, true);
    });
  }
}
