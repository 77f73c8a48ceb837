/**
 * The read marker: everything up to one time is read in a room, and that only moves forward. The open chat moves it to the newest
 * message that was in the viewport, but not past messages that are still to come from the server, unless the user asks for that: by
 * the menu, or with the button to the newest message. The database is told at once; of the home server see `tellServer.ts`.
 */
import { cancelRoomNotification } from "#shared/native/pushData";
import { newestTimeIn } from "../clientRoom";
import { runExclusive } from "../conversation/runExclusive";
import type { ChatState } from "../state";
import { recountUnread } from "./countingTurns";
import { keepPending, tellRead } from "./tellServer";
import { findWhole } from "./unreadMessages";

/** Gives whether everything up to that time is read now. */
export const advanceInboundWatermark = (state: ChatState, roomId: string, timestamp: number): Promise<boolean> =>
  runExclusive(state, `reading ${roomId}`, async () => {
    try {
      const isKnown = state.chatDbKitRef.value?.eventWriter.gaplessRooms.has(roomId);
      const { readUntil, wholeUntil, isCompared } = await findWhole(state, roomId);
      // a gap that was found and filled only now was not on the screen
      const until = isKnown || !isCompared ? Math.min(timestamp, wholeUntil) : readUntil;
      if (until > readUntil) {
        await noteRead(state, roomId, until);
        void tellRead(state, roomId);
      }
      return timestamp <= Math.max(until, readUntil);
    } catch (error) {
      console.warn("[chat-store] not known what was read:", error);
      return false;
    }
  });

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
