/**
 * The one rule of reading: **a message counts as read once it was on the screen, or somebody has scrolled past it.** Writing reads
 * nothing by itself, as a text may have waited for the line while others wrote; but it leads to the end of the open chat, past what
 * is there. What is read is kept as a time for each room, which moves only as far as nothing unread is left out, nor anything that
 * has yet to come from the server. The database is told at once; of the home server see `tellServer.ts`.
 */
import type { DisplayMessage } from "#entities/chat/types";
import { cancelRoomNotification } from "#shared/native/pushData";
import { newestTimeIn } from "../clientRoom";
import { clearedAtOf } from "../conversation/clearedHistory";
import { inTurn } from "../conversation/historyTurns";
import type { ChatState } from "../state";
import { recountUnread } from "./countingTurns";
import { keepPending, tellRead } from "./tellServer";
import { findWhole, isOfOthers } from "./unreadMessages";

const COLLECT_MS = 100;

/** What was on the screen, or passed by, up to a time. */
export interface Seen {
  timestamp: number;
  /** The last one before it that was not. */
  after?: number;
  /** All that the list had then. What has come between them since was not seen. */
  messages?: readonly DisplayMessage[];
  /** Somebody looked on at the end from then on: what was said later was seen, though some of it comes late. */
  followedSince?: number;
}

/** Gives whether all that was seen counts as read: not as long as something before it is unread or missing. */
export function advanceInboundWatermark(
  state: ChatState,
  roomId: string,
  timestamp: number,
  details?: Omit<Seen, "timestamp">,
): Promise<boolean> {
  if (state.pendingInboundRead.value?.roomId !== roomId) commitPending(state);
  const { seen, isRead } = (state.pendingInboundRead.value ??= { roomId, seen: [], isRead: Promise.withResolvers() });
  seen.push({ timestamp, ...details });
  if (!state.timers.isRunning("read")) state.timers.start("read", COLLECT_MS, () => commitPending(state));
  return isRead.promise;
}

function commitPending(state: ChatState): void {
  const pending = state.pendingInboundRead.value;
  state.pendingInboundRead.value = null;
  state.timers.clear("read");
  if (!pending) return;
  const { roomId, seen, isRead } = pending;
  // each goes on from where the one before it has read to
  isRead.resolve(inTurn(state, `reading ${roomId}`, () => commitSeen(state, roomId, seen)));
}

async function commitSeen(state: ChatState, roomId: string, seen: Seen[]): Promise<boolean> {
  const newest = Math.max(...seen.map(({ timestamp }) => timestamp));
  try {
    const { readUntil, wholeUntil } = await findWhole(state, roomId); // first: what fills a gap is stored before that closes
    const times = await Promise.all(seen.map((one) => timeReadBy(state, roomId, one, readUntil)));
    let until = Math.min(Math.max(...times), wholeUntil);
    if (until < newest) until = Math.min(until, (await findWhole(state, roomId)).wholeUntil); // the gap may be new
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

/** Up to when everything is read by what was seen; 0 where something before it is unread. */
async function timeReadBy(
  state: ChatState,
  roomId: string,
  { timestamp, after = 0, messages = [], followedSince = Infinity }: Seen,
  readUntil: number,
): Promise<number> {
  const own = state.accountAddress.value;
  const stored = state.chatDbKitRef.value!.messages;
  const range = { after: Math.max(readUntil, clearedAtOf(state, roomId)), upTo: Math.min(after, followedSince) };
  if (!readUntil) return timestamp; // nothing tells where the unread messages begin
  // who looks on at the end mostly has nothing between: then the database is not asked
  if (range.after < range.upTo && (await stored.countInbound(roomId, range, own, 1))) return 0;
  if (!messages.length) return timestamp;
  const known = new Set(messages.map(({ id }) => id));
  const from = Math.max(readUntil + 1, after + 1, messages[0].timestamp);
  const upTo = Math.min(timestamp, followedSince);
  if (upTo < from) return timestamp;
  const rows = await stored.getMessagesBetween(roomId, from, upTo, messages.length + 1);
  const late = rows.find((row) => isOfOthers(row, own) && !known.has(row.eventId!));
  return late ? late.timestamp - 1 : timestamp;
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
  const [pushed] = [...(state.pushedAhead.get(roomId) ?? [])].slice(-1);
  state.pushedAhead.delete(roomId);
  if (pushed) void state.service.sendReadReceipt(roomId, pushed); // its time is not known before the sync brings it
  // own messages may have the time of a clock that is ahead
  const stored = (await state.chatDbKitRef.value?.messages.getLastTimeOfOthers(roomId).catch(() => 0)) ?? 0;
  const newest = Math.max(stored, newestTimeIn(state.service.getRoom(roomId)));
  await commitInboundRead(state, roomId, newest);
}
