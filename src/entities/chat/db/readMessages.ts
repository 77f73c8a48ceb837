/** Reading the table `messages`. Every list comes in timeline order. */
import { Dexie } from "dexie";
import type { LocalMessage } from "#entities/chat/types";
import type { ChatDatabase } from "./database";
import { lacksServerTime } from "./serverTimes";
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

/** A room's messages, oldest first. */
export function inRoom(db: ChatDatabase, roomId: string, { after, before, upTo }: TimeRange = {}) {
  const upper = before ?? upTo ?? Dexie.maxKey;
  const includeLower = !after || after === before; // equal bounds that both exclude are an error, not an empty range
  return db.messages
    .where("[roomId+timestamp]")
    .between([roomId, after || Dexie.minKey], [roomId, upper], includeLower, before === undefined);
}

async function readNewest(db: ChatDatabase, roomId: string, range: TimeRange, limit: number): Promise<LocalMessage[]> {
  return inRoom(db, roomId, range).reverse().filter(isVisible).limit(limit).toArray();
}

async function readOldest(db: ChatDatabase, roomId: string, range: TimeRange, limit: number): Promise<LocalMessage[]> {
  const rows = await inRoom(db, roomId, range).limit(limit).toArray(); // all at once: far faster than row by row
  if (rows.length < limit || rows.every(isVisible)) return rows.filter(isVisible);
  return inRoom(db, roomId, range).filter(isVisible).limit(limit).toArray();
}

/** The newest `limit` messages strictly between the two times. */
export async function getMessages(
  db: ChatDatabase,
  roomId: string,
  limit = 50,
  beforeTs?: number,
  afterTs?: number,
): Promise<LocalMessage[]> {
  return sortLocalMessagesTimelineAsc(await readNewest(db, roomId, { before: beforeTs, after: afterTs }, limit));
}

/** The oldest `limit` messages from one time to another, both inclusive. */
export async function getMessagesBetween(
  db: ChatDatabase,
  roomId: string,
  from: number,
  to: number,
  limit: number,
): Promise<LocalMessage[]> {
  return sortLocalMessagesTimelineAsc(await readOldest(db, roomId, { after: from - 1, upTo: to }, limit));
}

/** What one person wrote after a time. */
export async function getMessagesOf(
  db: ChatDatabase,
  senderId: string,
  roomId: string,
  after: number,
): Promise<LocalMessage[]> {
  const rows = await inRoom(db, roomId, { after })
    .filter((row) => row.senderId === senderId && isVisible(row))
    .toArray();
  return sortLocalMessagesTimelineAsc(rows);
}

export async function getMessagesAfter(
  db: ChatDatabase,
  roomId: string,
  ts: number,
  limit = 50,
  clearedAtTs?: number,
): Promise<LocalMessage[]> {
  const after = newestLowerBound(ts, clearedAtTs);
  return sortLocalMessagesTimelineAsc(await readOldest(db, roomId, { after }, limit));
}

export async function hasAny(db: ChatDatabase, roomId: string, range: TimeRange): Promise<boolean> {
  return (await inRoom(db, roomId, range).limit(1).primaryKeys()).length > 0;
}

async function lastSentTime(
  db: ChatDatabase,
  roomId: string,
  range: TimeRange,
  isMeant: (row: LocalMessage) => boolean,
) {
  const last = await inRoom(db, roomId, range)
    .reverse()
    .filter((row) => !!row.eventId && isMeant(row))
    .first();
  return last?.timestamp ?? 0;
}

/** Of the newest message that the server has, 0 when there is none. */
export async function getLastSentTime(db: ChatDatabase, roomId: string, range: TimeRange = {}): Promise<number> {
  return lastSentTime(db, roomId, range, () => true);
}

/**
 * When others wrote last, 0 when they did not; `except` are passed over. Own messages tell nothing of what came before them:
 * they are stored when they are written.
 */
export async function getLastTimeOfOthers(
  db: ChatDatabase,
  roomId: string,
  range: TimeRange = {},
  except?: ReadonlySet<string>,
): Promise<number> {
  const isMeant = ({ eventId, senderId }: LocalMessage) => senderId !== db.address && !except?.has(eventId!);
  return lastSentTime(db, roomId, range, isMeant);
}

/** Whether what others wrote last in that time was stored by a version that notes what is missing before it. */
export async function hasRecordedGaps(db: ChatDatabase, roomId: string, range: TimeRange): Promise<boolean> {
  const isOfOthers = ({ senderId }: LocalMessage) => senderId !== db.address;
  const last = await inRoom(db, roomId, range).reverse().filter(isOfOthers).first();
  return !last || !!last.isTraced;
}

/** Messages that tell of a transfer, the newest first. */
export async function getTransfers(db: ChatDatabase): Promise<LocalMessage[]> {
  const rows = await db.messages.where("transferInfo.txId").above("").toArray();
  return sortLocalMessagesTimelineAsc(rows).toReversed();
}

export async function getByEventId(db: ChatDatabase, eventId: string): Promise<LocalMessage | undefined> {
  return db.messages.where("eventId").equals(eventId).first();
}

/** Nothing for an own message that has only the time of this device, whose clock may be wrong. */
export async function getServerTime(db: ChatDatabase, eventId: string): Promise<number | undefined> {
  const row = await getByEventId(db, eventId);
  return row && !lacksServerTime(row) ? row.timestamp : undefined;
}

/** Those of one room: nothing that is said there concerns the messages of another. */
export async function getByEventIds(
  db: ChatDatabase,
  roomId: string,
  eventIds: readonly string[],
): Promise<LocalMessage[]> {
  return (await getOfAnyRoom(db, eventIds)).filter((row) => row.roomId === roomId);
}

/** Asked for one by one, but all at once: `anyOf` would wait for each before it goes on to the next. */
export async function getOfAnyRoom(db: ChatDatabase, eventIds: readonly string[]): Promise<LocalMessage[]> {
  const withId = (eventId: string) => db.messages.where("eventId").equals(eventId).toArray();
  const ids = [...new Set(eventIds)];
  const rows = ids.length && (await db.transaction("r", db.messages, () => Promise.all(ids.map(withId))));
  return rows ? rows.flat() : [];
}

export async function getByClientId(db: ChatDatabase, clientId: string): Promise<LocalMessage | undefined> {
  return db.messages.where("clientId").equals(clientId).first();
}

/** By event id or, for an own message that was not sent when its id was taken, by client id. */
export async function getById(db: ChatDatabase, id: string): Promise<LocalMessage | undefined> {
  return (await getByEventId(db, id)) ?? (await getByClientId(db, id));
}

export async function isDeleted(db: ChatDatabase, id: string): Promise<boolean> {
  const message = await getById(db, id);
  return !!message && isDeletedMessage(message);
}

/** Own messages that the server has not confirmed, failed ones included. */
export async function getPendingMessages(db: ChatDatabase, roomId: string): Promise<LocalMessage[]> {
  return sortLocalMessagesTimelineAsc(await pendingIn(db, roomId).toArray());
}

export function pendingIn(db: ChatDatabase, roomId: string) {
  const statuses = ["pending", "syncing", "failed"].map((status) => [roomId, status]);
  return db.messages.where("[roomId+status]").anyOf(statuses);
}

export async function getLastNonDeleted(
  db: ChatDatabase,
  roomId: string,
  clearedAtTs?: number,
): Promise<LocalMessage | undefined> {
  return inRoom(db, roomId, { after: clearedAtTs })
    .reverse()
    .filter((row) => !isDeletedMessage(row))
    .first();
}

/** Who joined or left, and the like, is no message to read; a missed call is. Gives `most` when there are more. */
export async function countInbound(
  db: ChatDatabase,
  roomId: string,
  range: TimeRange,
  myAddress: string,
  most = Infinity,
): Promise<number> {
  const isInbound = (row: LocalMessage) =>
    row.senderId !== myAddress && !isDeletedMessage(row) && (row.type !== "system" || !!row.callInfo?.missed);
  const rows = await inRoom(db, roomId, range).limit(most).toArray(); // all at once: far faster than row by row
  const count = rows.filter(isInbound).length;
  if (rows.length < most || count === most) return count;
  return inRoom(db, roomId, range).filter(isInbound).limit(most).count();
}

export async function countInboundAfter(
  db: ChatDatabase,
  roomId: string,
  watermarkTs: number,
  myAddress: string,
  clearedAtTs?: number,
): Promise<number> {
  return countInbound(db, roomId, { after: newestLowerBound(watermarkTs, clearedAtTs) }, myAddress);
}

export async function getCallsAfter(db: ChatDatabase, roomId: string, ts: number): Promise<LocalMessage[]> {
  return (await inRoom(db, roomId, { after: ts }).toArray()).filter((row) => !!row.callInfo);
}
