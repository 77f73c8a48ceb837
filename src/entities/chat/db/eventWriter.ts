/**
 * The way by which everything from the home server reaches the database. Messages and reactions are written in batches, one
 * transaction for each, so that views see a batch whole or not at all.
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

/** A message as the chat state reads it from an event. */
export interface IncomingMessage extends Omit<MessageDetails, "edited" | "uploadProgress"> {
  eventId: string;
  roomId: string;
  senderId: string;
  content: string;
  timestamp: number;
  type: MessageType;
  /** The event's transaction id, when it has one: this device sent it. */
  clientId?: string;
  deleted?: boolean;
  /** The sender wants no link preview. */
  noPreview?: boolean;
  /** The raw event, while the content is the placeholder for an undecrypted text. */
  encryptedRaw?: object;
  /** It is not decrypted before its room is in sight. */
  isDecryptionDeferred?: boolean;
}

interface IncomingRedaction {
  redactedEventId: string;
  roomId: string;
  /** Who wants that no line tells of it: possible for one's own messages only. */
  withoutTraceBy?: string;
}

/** Its content is no data for a database, or nested too deep, and will not be any other time. */
const isUnstorable = (error: unknown) =>
  ["DataCloneError", "DataError", "RangeError"].includes((error as Error | undefined)?.name ?? "");

const roomsOf = (messages: readonly IncomingMessage[]) => new Set(messages.map(({ roomId }) => roomId));

export class EventWriter extends MessageChanges {
  /** Told of each room in which something that arrived could not be stored. */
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

  /** Up to this time nothing of the room is stored. */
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

  /** Writes what waits in the buffers. */
  async flushWriteBuffer(): Promise<void> {
    await this.writeBuffer?.flushNow();
    await this.reactionBuffer?.flushNow();
  }

  /** The same, and takes no more: the end of an account's time on this page. */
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
   * A page of history, or what was missed. A message that can never be stored does not cost the others; throws when the
   * database is at fault. The reactions that came with them are stored together with them.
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

  /** One message that cannot be stored does not cost the others. */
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
    const wanted = messages.filter(({ roomId, timestamp }) => timestamp > (this.getClearedAtTs(roomId) ?? 0));
    const outcomes = new Map<IncomingMessage, MergeOutcome>();
    const store = async () => {
      const sealed = new Set(
        wanted.flatMap(({ isDecryptionDeferred, eventId }) => (isDecryptionDeferred ? eventId : [])),
      );
      const rows = wanted.map((message) => this.toLocalMessage(message));
      const results = await this.messages.bulkInsert(rows, sealed);
      wanted.forEach((message, i) => outcomes.set(message, results[i]));
      const news = wanted.filter((_, i) => results[i] !== "duplicate");
      const added = new Set(wanted.flatMap(({ eventId }, i) => (results[i] === "inserted" ? eventId : [])));
      await this.showNewest([...roomsOf(wanted)], roomsOf(news), (room, newest) =>
        this.changesOfJoint(room, newest, new Set(wanted.map(({ eventId }) => eventId)), added),
      );
    };
    if (wanted.length) await this.db.changeMessages(store);
    for (const { roomId, eventId } of messages) this.gaplessRooms.confirmStored(roomId, [eventId]);
    if (wanted.length) await this.applyPendingRelations(wanted);
    return messages.map((message) => outcomes.get(message) ?? "duplicate");
  }

  /** If messages may be missing before those that are being stored, records that in the room's row. */
  private async changesOfJoint(
    { id, joinedUpTo, lastMessageEventId }: LocalRoom,
    newest: LocalMessage,
    arrived: ReadonlySet<string>,
    added: ReadonlySet<string>,
  ): Promise<Pick<LocalRoom, "joinedUpTo"> | undefined> {
    // a first list asks this of thousands of rooms at once; those without a last message have nothing to follow on
    if (!this.gaplessRooms.hasNoGap(id, arrived))
      return joinedUpTo === undefined
        ? { joinedUpTo: lastMessageEventId ? await this.messages.getLastTimeOfOthers(id, {}, added) : 0 }
        : undefined;
    // another tab may have stored something that this one has not heard of yet
    const isNewestKnown = joinedUpTo !== undefined && arrived.has(newest.eventId ?? "");
    return isNewestKnown ? { joinedUpTo: undefined } : undefined;
  }

  /** For stored messages of a room, whose events did not come themselves: their times at the server, by event id. */
  async updateServerTimes(roomId: string, times: ReadonlyMap<string, number>): Promise<void> {
    await this.db.changeMessages(async () => {
      const rows = await this.messages.getByEventIds(roomId, [...times.keys()]);
      const moved = rows.filter((row) => hasNewServerTime(row, times.get(row.eventId!)!));
      if (!moved.length) return;
      await applyServerTimes(this.db, new Map(moved.map((row) => [row.localId!, times.get(row.eventId!)!])));
      await this.showNewest([roomId], new Set([roomId]));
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

  /** It comes when it comes. */
  addLinkPreview(message: LocalMessage): void {
    const isWanted = message.type === "text" && !message.linkPreview;
    if (isWanted && this.fetchPreview) void storeLinkPreview(this.db, this.fetchPreview, message);
  }

  async writeReaction(reaction: IncomingReaction): Promise<void> {
    if (this.reactionBuffer) this.reactionBuffer.enqueue(reaction);
    else await this.flushReactions([reaction]);
  }

  private async flushReactions(reactions: readonly IncomingReaction[]): Promise<void> {
    await this.writeBuffer?.flushNow(); // the messages that they belong to
    try {
      await this.addReactions(reactions);
      for (const { roomId = "", eventId } of reactions) this.gaplessRooms.confirmStored(roomId, [eventId]);
    } catch (error) {
      this.reportUnstored(reactions);
      throw error;
    }
  }

  async writeRedaction({ redactedEventId, roomId, withoutTraceBy }: IncomingRedaction): Promise<void> {
    this.redacted.put(redactedEventId, roomId); // at once: what it deletes may still wait in a buffer
    await this.writeBuffer?.flushNow();
    if (withoutTraceBy) await this.erase(roomId, redactedEventId, withoutTraceBy);
    await this.delete(roomId, redactedEventId);
  }

  private async hasCopy({ localId, transferInfo, content }: LocalMessage): Promise<boolean> {
    const rows = await this.db.messages.where("transferInfo.txId").equals(transferInfo!.txId).toArray();
    return rows.some((row) => row.localId !== localId && row.content === content);
  }

  private async erase(roomId: string, eventId: string, senderId: string): Promise<void> {
    await this.db.changeMessages(async () => {
      const message = await this.messages.getByEventId(eventId);
      if (message?.roomId !== roomId || message.senderId !== senderId) return;
      await this.messages.softDelete(eventId); // and what waits for it
      // which coins it told of stays noted, in a row that no timeline shows, unless it got out twice and the other one stays
      if (message.transferInfo && !(await this.hasCopy(message)))
        await this.db.messages.update(message.localId!, { eventId: null });
      else await this.db.messages.delete(message.localId!);
      const [last] = await this.messages.getMessages(roomId, 1);
      if (last) await this.rooms.updateLastMessage(last, true);
    });
  }
}
