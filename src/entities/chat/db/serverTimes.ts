/**
 * Own messages are sorted by the time when they were written, until the home server has them. Then they get the server's time,
 * so that the order is the same for all members.
 */
import { Dexie } from "dexie";
import type { LocalMessage } from "#entities/chat/types";
import type { ChatDatabase } from "./database";
import { isLocalOnlyTombstone, localMessageTimelineId } from "./displayMessage";
import { lastMessageOf } from "./lastMessage";

/** Whether the server's time of an own message is not known yet. */
export const lacksServerTime = ({ status, serverTs, timestamp }: LocalMessage) =>
  /^(pending|syncing|synced)$/.test(status) && serverTs !== timestamp;

/** The clocks of servers and devices usually differ by less than this. */
export const CLOCK_TOLERANCE_MS = 5000;

/**
 * Whether the server's time differs from the stored one and has to replace it. An event with a time in the future was stored
 * with the time of its arrival. It keeps that, or it would move to the end whenever it arrives again.
 */
export const hasNewServerTime = ({ serverTs, timestamp }: LocalMessage, time: number) =>
  time !== timestamp && (serverTs !== timestamp || time < timestamp + CLOCK_TOLERANCE_MS);

const newestIn = (db: ChatDatabase, roomId: string) =>
  db.messages
    .where("[roomId+timestamp]")
    .between([roomId, Dexie.minKey], [roomId, Dexie.maxKey])
    .reverse()
    .filter((row) => !isLocalOnlyTombstone(row))
    .first();

/**
 * Sets the server's times of messages, by local id. Own messages that were written later and are still unsent are moved behind
 * them. Has to be called inside `ChatDatabase.changeMessages`.
 */
export async function applyServerTimes(db: ChatDatabase, times: ReadonlyMap<number, number>): Promise<void> {
  const stored = (await db.messages.bulkGet([...times.keys()])).filter((row) => row !== undefined);
  for (const roomId of new Set(stored.map((row) => row.roomId))) {
    const rows = stored.filter((row) => row.roomId === roomId);
    const writtenAt = Math.min(...rows.map(({ timestamp }) => timestamp));
    const timed = rows.map((row) => ({
      ...row,
      timestamp: times.get(row.localId!)!,
      serverTs: times.get(row.localId!),
    }));
    const newest = Math.max(...timed.map(({ timestamp }) => timestamp));
    const unsent = await db.messages
      .where("[roomId+timestamp]")
      .between([roomId, writtenAt], [roomId, newest], true, true)
      .filter((row) => lacksServerTime(row) && !times.has(row.localId!))
      .toArray();
    const moved = [...timed, ...unsent.map((row, i) => ({ ...row, timestamp: newest + 1 + i }))];
    await db.messages.bulkPut(moved);
    const room = await db.rooms.get(roomId);
    // after a move to an earlier time, another message may be the newest
    const isLastMoved = moved.some((row) => localMessageTimelineId(row) === room?.lastMessageEventId);
    const last = isLastMoved && (await newestIn(db, roomId));
    // if others have read up to one of these messages, their read marker moves with it
    const lastRead = rows.find(({ timestamp }) => timestamp === room?.lastReadOutboundTs);
    await db.rooms.update(roomId, {
      ...(last && lastMessageOf(last)),
      ...(lastRead && { lastReadOutboundTs: times.get(lastRead.localId!) }),
    });
  }
}
