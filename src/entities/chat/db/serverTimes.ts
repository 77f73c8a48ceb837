/**
 * Own messages are shown at the time when they were written, until the home server has them: from then on they stand where
 * everybody else sees them, however long they waited.
 */
import { Dexie } from "dexie";
import type { LocalMessage } from "#entities/chat/types";
import type { ChatDatabase } from "./database";
import { isLocalOnlyTombstone, localMessageTimelineId } from "./displayMessage";
import { lastMessageOf } from "./lastMessage";

/** Its place at the server is not known yet. */
export const lacksServerTime = ({ status, serverTs, timestamp }: LocalMessage) =>
  /^(pending|syncing|synced)$/.test(status) && serverTs !== timestamp;

/** Two servers' clocks, or the device's and the server's, differ by less. */
const LATER_MS = 5000;

/**
 * Whether a stored message gets the server's time. One whose event had a time in the future doesn't: it has the time at
 * which it first arrived, and would move to the end each time that it arrives again.
 */
export const hasNewServerTime = ({ serverTs, timestamp }: LocalMessage, time: number) =>
  time !== timestamp && (serverTs !== timestamp || time < timestamp + LATER_MS);

const newestIn = (db: ChatDatabase, roomId: string) =>
  db.messages
    .where("[roomId+timestamp]")
    .between([roomId, Dexie.minKey], [roomId, Dexie.maxKey])
    .reverse()
    .filter((row) => !isLocalOnlyTombstone(row))
    .first();

/**
 * Gives messages their times at the server, by local id. What was written after them and is not there yet stays behind them.
 * Inside a transaction over the messages.
 */
export async function applyServerTimes(db: ChatDatabase, times: ReadonlyMap<number, number>): Promise<void> {
  const stored = (await db.messages.bulkGet([...times.keys()])).filter((row) => row !== undefined);
  for (const roomId of new Set(stored.map((row) => row.roomId))) {
    const own = stored.filter((row) => row.roomId === roomId);
    const writtenAt = Math.min(...own.map(({ timestamp }) => timestamp));
    const placed = own.map((row) => ({
      ...row,
      timestamp: times.get(row.localId!)!,
      serverTs: times.get(row.localId!),
    }));
    const newest = Math.max(...placed.map(({ timestamp }) => timestamp));
    const behind = await db.messages
      .where("[roomId+timestamp]")
      .between([roomId, writtenAt], [roomId, newest], true, true)
      .filter((row) => lacksServerTime(row) && !times.has(row.localId!))
      .toArray();
    const moved = [...placed, ...behind.map((row, i) => ({ ...row, timestamp: newest + 1 + i }))];
    await db.messages.bulkPut(moved);
    const room = await db.rooms.get(roomId);
    // moved back in time, it may no longer be the newest
    const isLastMoved = moved.some((row) => localMessageTimelineId(row) === room?.lastMessageEventId);
    const last = isLastMoved && (await newestIn(db, roomId));
    const read = own.find(({ timestamp }) => timestamp === room?.lastReadOutboundTs); // a receipt came first
    await db.rooms.update(roomId, {
      ...(last && lastMessageOf(last)),
      ...(read && { lastReadOutboundTs: times.get(read.localId!) }),
    });
  }
}
