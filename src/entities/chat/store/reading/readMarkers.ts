/**
 * The one rule of reading: **a message counts as read once it was on the screen, or somebody has scrolled past it.** Writing reads
 * nothing by itself, as a text may have waited for the line while others wrote; but it leads to the end of the open chat, past what
 * is there. What is read is kept as a time for each room, which moves only as far as nothing unread is left out, nor anything that
 * has yet to come from the server, unless somebody asks for that: by the menu, or on the way to the newest message. The database is
 * told at once; of the home server see `tellServer.ts`.
 */
import type { DisplayMessage } from "#entities/chat/types";
import { cancelRoomNotification } from "#shared/native/pushData";
import { newestTimeIn } from "../clientRoom";
import { runExclusive } from "../conversation/runExclusive";
import type { ChatState } from "../state";
import { recountUnread } from "./countingTurns";
import { keepPending, tellRead } from "./tellServer";
import { findWhole, isToRead, pagesAfter } from "./unreadMessages";

const COLLECT_MS = 100;

/** What was on the screen, or passed by: the newest of it, and whether a message belongs to it. */
export interface Seen {
  timestamp: number;
  isSeen(message: Pick<DisplayMessage, "id" | "timestamp" | "callInfo">): boolean;
}

/** Gives whether all that was seen counts as read: not as long as something before it is unread or missing. */
export function advanceInboundWatermark(
  state: ChatState,
  roomId: string,
  timestamp: number,
  isSeen: Seen["isSeen"] = (message) => message.timestamp <= timestamp,
): Promise<boolean> {
  const { pendingInboundRead } = state.reading;
  if (pendingInboundRead.value?.roomId !== roomId) commitPending(state);
  const { seen, isRead } = (pendingInboundRead.value ??= { roomId, seen: [], isRead: Promise.withResolvers() });
  seen.push({ timestamp, isSeen });
  if (!state.timers.isRunning("read")) state.timers.start("read", COLLECT_MS, () => commitPending(state));
  return isRead.promise;
}

function commitPending(state: ChatState): void {
  const pending = state.reading.pendingInboundRead.value;
  state.reading.pendingInboundRead.value = null;
  state.timers.clear("read");
  if (!pending) return;
  const { roomId, seen, isRead } = pending;
  // each goes on from where the one before it has read to
  isRead.resolve(runExclusive(state, `reading ${roomId}`, () => commitSeen(state, roomId, seen)));
}

async function commitSeen(state: ChatState, roomId: string, seen: Seen[]): Promise<boolean> {
  const newest = Math.max(...seen.map(({ timestamp }) => timestamp));
  const isSeen: Seen["isSeen"] = (message) => seen.some((one) => one.isSeen(message));
  try {
    const { readUntil, wholeUntil } = await findWhole(state, roomId); // first: what fills a gap is stored before that closes
    const until = Math.min((await findSeenUntil(state, roomId, readUntil, isSeen)) ?? newest, wholeUntil);
    if (until > readUntil) {
      await noteRead(state, roomId, until);
      void tellRead(state, roomId);
    }
    return newest <= Math.max(until, readUntil);
  } catch (error) {
    console.warn("[chat-store] not known what was read:", error);
    return false;
  }
}

/** When the last one was said before the first that is unread and was not seen. Undefined where all was seen of a chat never read before. */
async function findSeenUntil(state: ChatState, roomId: string, readUntil: number, isSeen: Seen["isSeen"]) {
  const own = state.accountAddress.value;
  let until = readUntil;
  for await (const page of pagesAfter(state, roomId, readUntil))
    for (const row of page) {
      if (isToRead(row, own) && !isSeen({ ...row, id: row.eventId! })) return until;
      if (row.senderId !== own && (row.type !== "system" || row.callInfo)) until = row.timestamp;
    }
  return readUntil ? until : undefined;
}

export async function commitInboundRead(state: ChatState, roomId: string, timestamp: number): Promise<void> {
  if (!timestamp) return;
  try {
    await noteRead(state, roomId, timestamp);
    await tellRead(state, roomId);
  } catch (error) {
    console.warn("[chat-store] read marker failed:", error);
  }
}

async function noteRead(state: ChatState, roomId: string, timestamp: number): Promise<void> {
  void cancelRoomNotification(roomId);
  await recountUnread(state, roomId, timestamp);
  keepPending(state, roomId, timestamp);
}

/** From the room list, without opening the room. */
export async function markRoomAsRead(state: ChatState, roomId: string): Promise<void> {
  const [pushed] = [...(state.reading.pushedAhead.get(roomId) ?? [])].slice(-1);
  state.reading.pushedAhead.delete(roomId);
  if (pushed) void state.service.sendReadReceipt(roomId, pushed); // its time is not known before the sync brings it
  // own messages may have the time of a clock that is ahead
  const stored = (await state.chatDbKitRef.value?.messages.getLastTimeOfOthers(roomId).catch(() => 0)) ?? 0;
  const newest = Math.max(stored, newestTimeIn(state.service.getRoom(roomId)));
  await commitInboundRead(state, roomId, newest);
}
