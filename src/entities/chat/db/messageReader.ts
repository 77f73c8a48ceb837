/** Reading the table `messages`. Every list comes in timeline order; a room's cleared time bounds it from below. */
import { Dexie } from "dexie";
import type { LocalMessage } from "#entities/chat/types";
import type { ChatDatabase } from "./database";
import { isUnplaced } from "./serverOrder";
import { isDeletedMessage, isLocalOnlyTombstone, sortLocalMessagesTimelineAsc } from "./displayMessage";

interface TimeRange {
  /** Exclusive. */
  after?: number;
  /** Exclusive. */
  before?: number;
  /** Inclusive, in place of `before`. */
  upTo?: number;
}

const isVisible = (row: LocalMessage) => !isLocalOnlyTombstone(row);

const newestLowerBound = (...times: (number | undefined)[]) => Math.max(...times.map((time) => time ?? 0));

export class MessageReader {
  constructor(protected readonly db: ChatDatabase) {}

  /** A room's messages, oldest first. */
  protected inRoom(roomId: string, { after, before, upTo }: TimeRange = {}) {
    const upper = before ?? upTo ?? Dexie.maxKey;
    const includeLower = !after || after === before; // equal bounds that both exclude are an error, not an empty range
    return this.db.messages
      .where("[roomId+timestamp]")
      .between([roomId, after || Dexie.minKey], [roomId, upper], includeLower, before === undefined);
  }

  private async newest(roomId: string, range: TimeRange, limit: number): Promise<LocalMessage[]> {
    return this.inRoom(roomId, range).reverse().filter(isVisible).limit(limit).toArray();
  }

  private async oldest(roomId: string, range: TimeRange, limit: number): Promise<LocalMessage[]> {
    const rows = await this.inRoom(roomId, range).limit(limit).toArray(); // all at once: far faster than row by row
    if (rows.length < limit || rows.every(isVisible)) return rows.filter(isVisible);
    return this.inRoom(roomId, range).filter(isVisible).limit(limit).toArray();
  }

  /** The newest `limit` messages strictly between the two times. */
  async getMessages(roomId: string, limit = 50, beforeTs?: number, afterTs?: number): Promise<LocalMessage[]> {
    return sortLocalMessagesTimelineAsc(await this.newest(roomId, { before: beforeTs, after: afterTs }, limit));
  }

  /** The oldest `limit` messages from one time to another, both inclusive. */
  async getMessagesBetween(roomId: string, from: number, to: number, limit: number): Promise<LocalMessage[]> {
    return sortLocalMessagesTimelineAsc(await this.oldest(roomId, { after: from - 1, upTo: to }, limit));
  }

  /** What one person wrote after a time. */
  async getMessagesOf(senderId: string, roomId: string, after: number): Promise<LocalMessage[]> {
    const rows = await this.inRoom(roomId, { after })
      .filter((row) => row.senderId === senderId && isVisible(row))
      .toArray();
    return sortLocalMessagesTimelineAsc(rows);
  }

  async getMessagesAfter(roomId: string, ts: number, limit = 50, clearedAtTs?: number): Promise<LocalMessage[]> {
    const after = newestLowerBound(ts, clearedAtTs);
    return sortLocalMessagesTimelineAsc(await this.oldest(roomId, { after }, limit));
  }

  async hasAny(roomId: string, range: TimeRange): Promise<boolean> {
    return (await this.inRoom(roomId, range).limit(1).primaryKeys()).length > 0;
  }

  private async lastSentTime(roomId: string, range: TimeRange, isMeant: (row: LocalMessage) => boolean) {
    const last = await this.inRoom(roomId, range)
      .reverse()
      .filter((row) => !!row.eventId && isMeant(row))
      .first();
    return last?.timestamp ?? 0;
  }

  /** Of the newest message that the server has, 0 when there is none. */
  async getLastSentTime(roomId: string, range: TimeRange = {}): Promise<number> {
    return this.lastSentTime(roomId, range, () => true);
  }

  /**
   * When others wrote last, 0 when they did not; `except` are passed over. Own messages tell nothing of what came before them:
   * they are stored when they are written.
   */
  async getLastTimeOfOthers(roomId: string, range: TimeRange = {}, except?: ReadonlySet<string>): Promise<number> {
    const isMeant = ({ eventId, senderId }: LocalMessage) => senderId !== this.db.address && !except?.has(eventId!);
    return this.lastSentTime(roomId, range, isMeant);
  }

  /** Whether what others wrote last in that time was stored by a version that notes what is missing before it. */
  async isTraced(roomId: string, range: TimeRange): Promise<boolean> {
    const isOfOthers = ({ senderId }: LocalMessage) => senderId !== this.db.address;
    const last = await this.inRoom(roomId, range).reverse().filter(isOfOthers).first();
    return !last || !!last.isTraced;
  }

  /** Messages that tell of a transfer, the newest first. */
  async getTransfers(): Promise<LocalMessage[]> {
    const rows = await this.db.messages.where("transferInfo.txId").above("").toArray();
    return sortLocalMessagesTimelineAsc(rows).toReversed();
  }

  async getByEventId(eventId: string): Promise<LocalMessage | undefined> {
    return this.db.messages.where("eventId").equals(eventId).first();
  }

  /** Nothing for an own message that has only the time of this device, whose clock may be wrong. */
  async getServerTime(eventId: string): Promise<number | undefined> {
    const row = await this.getByEventId(eventId);
    return row && !isUnplaced(row) ? row.timestamp : undefined;
  }

  /** Those of one room: nothing that is said there concerns the messages of another. */
  async getByEventIds(roomId: string, eventIds: readonly string[]): Promise<LocalMessage[]> {
    return (await this.getOfAnyRoom(eventIds)).filter((row) => row.roomId === roomId);
  }

  /** Asked for one by one, but all at once: `anyOf` would wait for each before it goes on to the next. */
  async getOfAnyRoom(eventIds: readonly string[]): Promise<LocalMessage[]> {
    const withId = (eventId: string) => this.db.messages.where("eventId").equals(eventId).toArray();
    const ids = [...new Set(eventIds)];
    const rows = ids.length && (await this.db.transaction("r", this.db.messages, () => Promise.all(ids.map(withId))));
    return rows ? rows.flat() : [];
  }

  async getByClientId(clientId: string): Promise<LocalMessage | undefined> {
    return this.db.messages.where("clientId").equals(clientId).first();
  }

  /** By event id or, for an own message that was not sent when its id was taken, by client id. */
  async getById(id: string): Promise<LocalMessage | undefined> {
    return (await this.getByEventId(id)) ?? (await this.getByClientId(id));
  }

  async isDeleted(id: string): Promise<boolean> {
    const message = await this.getById(id);
    return !!message && isDeletedMessage(message);
  }

  /** Own messages that the server has not confirmed, failed ones included. */
  async getPendingMessages(roomId: string): Promise<LocalMessage[]> {
    return sortLocalMessagesTimelineAsc(await this.pendingIn(roomId).toArray());
  }

  protected pendingIn(roomId: string) {
    const statuses = ["pending", "syncing", "failed"].map((status) => [roomId, status]);
    return this.db.messages.where("[roomId+status]").anyOf(statuses);
  }

  async getLastNonDeleted(roomId: string, clearedAtTs?: number): Promise<LocalMessage | undefined> {
    return this.inRoom(roomId, { after: clearedAtTs })
      .reverse()
      .filter((row) => !isDeletedMessage(row))
      .first();
  }

  /** Who joined or left, and the like, is no message to read; a missed call is. Gives `most` when there are more. */
  async countInbound(roomId: string, range: TimeRange, myAddress: string, most = Infinity): Promise<number> {
    const isInbound = (row: LocalMessage) =>
      row.senderId !== myAddress && !isDeletedMessage(row) && (row.type !== "system" || !!row.callInfo?.missed);
    const rows = await this.inRoom(roomId, range).limit(most).toArray(); // all at once: far faster than row by row
    const count = rows.filter(isInbound).length;
    if (rows.length < most || count === most) return count;
    return this.inRoom(roomId, range).filter(isInbound).limit(most).count();
  }

  async countInboundAfter(
    roomId: string,
    watermarkTs: number,
    myAddress: string,
    clearedAtTs?: number,
  ): Promise<number> {
    return this.countInbound(roomId, { after: newestLowerBound(watermarkTs, clearedAtTs) }, myAddress);
  }

  async getCallsAfter(roomId: string, ts: number): Promise<LocalMessage[]> {
    return (await this.inRoom(roomId, { after: ts }).toArray()).filter((row) => !!row.callInfo);
  }
}
