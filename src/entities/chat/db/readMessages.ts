/** Reads the table `messages`. All lists are in timeline order. */
import { Dexie } from "dexie";
import type { LocalMessage } from "#entities/chat/types";
import type { ChatDatabase } from "./database";
import { lacksServerTime } from "./serverTimes";
import { countsAsUnread, isDeletedMessage, isLocalOnlyTombstone, sortLocalMessagesTimelineAsc } from "./displayMessage";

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
  // without a filter, which would make the browser read row by row
  const rows = await inRoom(db, roomId, range).limit(limit).toArray();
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

/** The messages of one sender after a time. */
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
  isCounted: (row: LocalMessage) => boolean,
) {
  const last = await inRoom(db, roomId, range)
    .reverse()
    .filter((row) => !!row.eventId && isCounted(row))
    .first();
  return last?.timestamp ?? 0;
}

/** The time of the newest message that the server has, or 0. */
export async function getLastSentTime(db: ChatDatabase, roomId: string, range: TimeRange = {}): Promise<number> {
  return lastSentTime(db, roomId, range, () => true);
}

/**
 * The time of the newest message of another sender, or 0. Ignores those with their event id in `except`. Own messages are left
 * out: each is stored as soon as the user sends it, even if earlier messages of others are still missing.
 */
export async function getLastTimeOfOthers(
  db: ChatDatabase,
  roomId: string,
  range: TimeRange = {},
  except?: ReadonlySet<string>,
): Promise<number> {
  const isCounted = ({ eventId, senderId }: LocalMessage) => senderId !== db.address && !except?.has(eventId!);
  return lastSentTime(db, roomId, range, isCounted);
}

/** Messages with a transfer, the newest first. */
export async function getTransfers(db: ChatDatabase): Promise<LocalMessage[]> {
  const rows = await db.messages.where("transferInfo.txId").above("").toArray();
  return sortLocalMessagesTimelineAsc(rows).toReversed();
}

export async function getByEventId(db: ChatDatabase, eventId: string): Promise<LocalMessage | undefined> {
  return db.messages.where("eventId").equals(eventId).first();
}

/** Undefined for an own message that only has the time of this device, whose clock may be wrong. */
export async function getServerTime(db: ChatDatabase, eventId: string): Promise<number | undefined> {
  const row = await getByEventId(db, eventId);
  return row && !lacksServerTime(row) ? row.timestamp : undefined;
}

/** Only those in the room: an event must not affect messages of another one. */
export async function getByEventIds(
  db: ChatDatabase,
  roomId: string,
  eventIds: readonly string[],
): Promise<LocalMessage[]> {
  return (await getOfAnyRoom(db, eventIds)).filter((row) => row.roomId === roomId);
}

/** Requests all ids in parallel: `anyOf` would look them up one after the other. */
export async function getOfAnyRoom(db: ChatDatabase, eventIds: readonly string[]): Promise<LocalMessage[]> {
  if (!eventIds.length) return [];
  const withId = (eventId: string) => db.messages.where("eventId").equals(eventId).toArray();
  const ids = [...new Set(eventIds)];
  const rows = await db.transaction("r", db.messages, () => Promise.all(ids.map(withId)));
  return rows.flat();
}

export async function getByClientId(db: ChatDatabase, clientId: string): Promise<LocalMessage | undefined> {
  return db.messages.where("clientId").equals(clientId).first();
}

/** `id` is the event id, or the client id if the message was not sent when the caller got it. */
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

/** Counts the messages that `countsAsUnread` accepts, up to `max`. Ignores those with their event id in `except`. */
export async function countInbound(
  db: ChatDatabase,
  roomId: string,
  range: TimeRange,
  myAddress: string,
  max = Infinity,
  except?: ReadonlySet<string>,
): Promise<number> {
  const isInbound = (row: LocalMessage) => countsAsUnread(row, myAddress) && !except?.has(row.eventId!);
  const rows = await inRoom(db, roomId, range).limit(max).toArray(); // all at once: far faster than row by row
  const count = rows.filter(isInbound).length;
  if (rows.length < max || count === max) return count;
  return inRoom(db, roomId, range).filter(isInbound).limit(max).count();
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
