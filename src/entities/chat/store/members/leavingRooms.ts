/** Leaves rooms, and restores rooms that were left. */
import { HTTPError } from "matrix-js-sdk";
import type { DeleteReason, LocalRoom } from "#entities/chat/types";
import { translate } from "#shared/i18n/index";
import { useToast } from "#shared/lib/page/toast";
import { newestTimeIn } from "../clientRoom";
import { sendClearedAt, sendDeletion } from "../conversation/clearedHistory";
import { markRoomChanged, refreshRooms } from "../rooms/refreshRooms";
import { roomOf, showRows } from "../rooms/roomMirror";
import type { ChatState } from "../state";
import { forgetRoom, tombstoneAndRedirect } from "./removedRooms";

/** A suspended tab may keep its lock. */
const OTHER_TAB_TIMEOUT_MS = 30_000;
/**
 * The first ten rooms have a queue each, from 0 to 9, so that their requests are out if the page closes. All further rooms
 * share the last queue, since a server would reject most of hundreds of requests.
 */
const LAST_QUEUE = 9;

/** The lock that a tab holds while it leaves the room. */
const lockOf = ({ accountAddress }: ChatState, roomId: string) => `leaving:${accountAddress.value}:${roomId}`;

/** Another tab is leaving the room. Until the server has answered, this tab's client would list it again. */
export function followLeaveInOtherTab(state: ChatState, roomId: string): void {
  if (state.activeRoomId.value === roomId) state.activeRoomId.value = null;
  const { locks } = globalThis.navigator ?? {};
  if (!locks || state.members.leavingRooms.has(roomId)) return;
  const signal = AbortSignal.timeout(OTHER_TAB_TIMEOUT_MS);
  const left = locks.request(lockOf(state, roomId), { signal }, async () => !roomOf(state, roomId)).catch(() => false);
  const leaving = left.finally(() => state.members.leavingRooms.delete(roomId));
  state.members.leavingRooms.set(roomId, leaving);
}

/** Removes the room from the list at once, and leaves it. If that fails, shows an error and restores the room. */
export function leaveRoom(
  state: ChatState,
  roomId: string,
  reason: DeleteReason,
  beforeLeaving?: () => Promise<void>,
): Promise<boolean> {
  const leaving = leave(state, roomId, reason, beforeLeaving).finally(() => {
    state.members.leavingRooms.delete(roomId);
    markRoomChanged(state, roomId); // the account may have been invited again in the meantime
    refreshRooms(state);
  });
  state.members.leavingRooms.set(roomId, leaving);
  void globalThis.navigator?.locks?.request(lockOf(state, roomId), () => leaving);
  return leaving;
}

async function leave(
  state: ChatState,
  roomId: string,
  reason: DeleteReason,
  beforeLeaving?: () => Promise<void>,
): Promise<boolean> {
  const { service } = state;
  const room = roomOf(state, roomId);
  // messages that arrive before the server has answered are kept: the user hasn't seen them
  const newest = Math.max(newestTimeIn(service.getRoom(roomId)), room?.lastMessageTimestamp ?? 0);
  const deletedUpTo = reason === "removed" ? newest : undefined;
  tombstoneAndRedirect(state, roomId, reason, deletedUpTo);
  try {
    const leaveInQueue = (queue: number) =>
      service.runExclusive(`leaving ${queue}`, async () => {
        await beforeLeaving?.();
        if (deletedUpTo) sendDeletion(state, roomId, deletedUpTo); // not waited for: the page may close
        await service.leaveRoom(roomId);
      });
    await leaveInQueue(Math.min(state.members.leavingRooms.size, LAST_QUEUE)).catch((error: unknown) => {
      if (!(error instanceof HTTPError && error.isRateLimitError())) throw error;
      return leaveInQueue(LAST_QUEUE);
    });
    forgetRoom(state, roomId, deletedUpTo);
    await service.forgetRoom(roomId).catch((error: unknown) => console.warn("[chat-store] not forgotten:", error));
    return true;
  } catch (error) {
    console.warn("[chat-store] leaveGroup error:", error);
    if (deletedUpTo) void sendClearedAt(state, roomId); // withdraws `sendDeletion`
    if (room) await restoreRoom(state, room);
    useToast().toast(translate("chat.leaveFailed"), "error");
    return false;
  }
}

/** Shows the earlier row until the stored one replaces it, which has the messages that arrived in the meantime. */
async function restoreRoom(state: ChatState, room: LocalRoom): Promise<void> {
  showRows(state, [room]);
  await clearDeletedRoom(state, room.id, room.membership);
}

export const leaveGroup = (state: ChatState, roomId: string): Promise<boolean> => leaveRoom(state, roomId, "left");

export const declineInvite = (state: ChatState, roomId: string): Promise<boolean> => leaveRoom(state, roomId, "left");

/** Leaves the room and deletes its messages. */
export const deleteChat = (state: ChatState, roomId: string): Promise<boolean> => leaveRoom(state, roomId, "removed");

/** Restores a room that was left or deleted, before it is opened again. */
export async function clearDeletedRoom(
  state: ChatState,
  roomId: string,
  membership?: LocalRoom["membership"],
): Promise<void> {
  state.timers.clear(`tombstone ${roomId}`);
  try {
    await state.chatDbKitRef.value?.rooms.reviveRoom(roomId, membership);
  } catch (error) {
    console.warn("[chat-store] clearDeletedRoom: revive failed", error);
  }
}
