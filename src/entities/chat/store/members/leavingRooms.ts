/** Leaving a room, and bringing one back. */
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

/** A tab that sleeps may keep its lock. */
const OTHER_TAB_MS = 30_000;
/** Beside so many others a room is left at once, also when the page closes. More follow one by one: of hundreds a server would refuse most. */
const AT_ONCE = 9;

/** Held by the tab that leaves the room, until the server has answered. */
const lockOf = ({ accountAddress }: ChatState, roomId: string) => `leaving:${accountAddress.value}:${roomId}`;

/** Another tab has taken the room out of the list. The client here doesn't know it yet, and would bring the room back. */
export function followLeaveInOtherTab(state: ChatState, roomId: string): void {
  if (state.activeRoomId.value === roomId) state.activeRoomId.value = null;
  const { locks } = globalThis.navigator ?? {};
  if (!locks || state.members.leavingRooms.has(roomId)) return;
  const signal = AbortSignal.timeout(OTHER_TAB_MS);
  const left = locks.request(lockOf(state, roomId), { signal }, async () => !roomOf(state, roomId)).catch(() => false);
  const leaving = left.finally(() => state.members.leavingRooms.delete(roomId));
  state.members.leavingRooms.set(roomId, leaving);
}

/**
 * Takes a room out of the list at once and leaves it on the server. Should that fail, the user reads so and the room
 * is back.
 */
export function leaveGroup(
  state: ChatState,
  roomId: string,
  reason: DeleteReason = "left",
  beforeLeaving?: () => Promise<void>,
): Promise<boolean> {
  const leaving = leave(state, roomId, reason, beforeLeaving).finally(() => {
    state.members.leavingRooms.delete(roomId);
    markRoomChanged(state, roomId); // an invitation back may have come meanwhile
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
  // what somebody writes before the server has answered was not there to be deleted
  const newest = Math.max(newestTimeIn(service.getRoom(roomId)), room?.lastMessageTimestamp ?? 0);
  const deletedUpTo = reason === "removed" ? newest : undefined;
  tombstoneAndRedirect(state, roomId, reason, deletedUpTo);
  try {
    const leaveAfter = (others: number) =>
      service.runExclusive(`leaving ${others}`, async () => {
        await beforeLeaving?.();
        if (deletedUpTo) sendDeletion(state, roomId, deletedUpTo); // not waited for: the page may close
        await service.leaveRoom(roomId);
      });
    await leaveAfter(Math.min(state.members.leavingRooms.size, AT_ONCE)).catch((error: unknown) => {
      if (!(error instanceof HTTPError && error.isRateLimitError())) throw error;
      return leaveAfter(AT_ONCE);
    });
    forgetRoom(state, roomId, deletedUpTo);
    await service.forgetRoom(roomId).catch((error: unknown) => console.warn("[chat-store] not forgotten:", error));
    return true;
  } catch (error) {
    console.warn("[chat-store] leaveGroup error:", error);
    if (deletedUpTo) void sendClearedAt(state, roomId); // in place of the deletion
    if (room) await putBack(state, room);
    useToast().toast(translate("chat.leaveFailed"), "error");
    return false;
  }
}

/** The stored row takes the place of this one at once: it knows what came meanwhile. */
async function putBack(state: ChatState, room: LocalRoom): Promise<void> {
  showRows(state, [room]);
  await clearDeletedRoom(state, room.id, room.membership);
}

export const declineInvite = (state: ChatState, roomId: string): Promise<boolean> => leaveGroup(state, roomId);

/** Leaves, and keeps nothing that was written there. */
export const deleteChat = (state: ChatState, roomId: string): Promise<boolean> => leaveGroup(state, roomId, "removed");

/** Brings a room back that was left or deleted, before it is opened again. */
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
