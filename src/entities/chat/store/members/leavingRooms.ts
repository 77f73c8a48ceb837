/** How a room leaves the list for good, and how it comes back. */
import { removeDraft } from "#entities/chat/drafts/index";
import { looksLikeHashName } from "#entities/chat/messages/index";
import type { DeleteReason, LocalRoom } from "#entities/chat/types";
import { translate } from "#shared/i18n/index";
import { useToast } from "#shared/lib/toast";
import { isListed } from "../clientRoom";
import { clearHistory } from "../conversation/clearedHistory";
import { doubtRoom } from "../conversation/findHoles";
import { dropInvitations } from "./groupInvitations";
import { hideRow, roomOf, showRows } from "../rooms/roomMirror";
import type { ChatState } from "../state";

const AGAIN_MS = 3000;

/** Takes a room out of memory; its row in the database is not touched. */
export function removeRoomLocally(state: ChatState, roomId: string): void {
  hideRow(state, roomId);
  if (state.activeRoomId.value === roomId) state.activeRoomId.value = null;
}

/** The device may be short of storage for a moment, and nobody will tell again that the room is gone. */
function storeTombstone(state: ChatState, roomId: string, reason: DeleteReason): void {
  const again = () => {
    const room = state.service.getRoom(roomId);
    const isBack = !!room && isListed(room) && !state.leavingRooms.has(roomId);
    if (!isBack) storeTombstone(state, roomId, reason);
  };
  state.chatDbKitRef.value?.rooms.tombstoneRoom(roomId, reason).catch((error: unknown) => {
    if (state.ending.signal.aborted) return;
    console.warn("[chat-store] tombstoneAndRedirect failed:", error);
    state.timers.start(`tombstone ${roomId}`, AGAIN_MS, again);
  });
}

/** Marks the stored room as left, so that it stays out of the list after a restart, and removes it here. */
export function tombstoneAndRedirect(state: ChatState, roomId: string, reason: DeleteReason): void {
  storeTombstone(state, roomId, reason);
  void dropInvitations(state, roomId);
  removeRoomLocally(state, roomId);
}

/**
 * The room is gone: so are its files, and what was typed or to be forwarded there. Its messages stay for a month, should it come back, but not
 * those of a chat that the user has deleted.
 */
function forgetRoom(state: ChatState, roomId: string, isDeleted = false): void {
  doubtRoom(state, roomId);
  removeDraft(state.accountAddress.value, roomId);
  state.forwards.value = new Map([...state.forwards.value].filter(([id]) => id !== roomId));
  state.chatDbKitRef.value?.db.onForgotten?.(roomId);
  if (isDeleted)
    clearHistory(state, roomId).catch((error: unknown) =>
      console.warn("[chat-store] deleted chat not emptied:", error),
    );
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
  const leaving = leave(state, roomId, reason, beforeLeaving).finally(() => state.leavingRooms.delete(roomId));
  state.leavingRooms.set(roomId, leaving);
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
  tombstoneAndRedirect(state, roomId, reason);
  try {
    await beforeLeaving?.();
    await service.leaveRoom(roomId);
    forgetRoom(state, roomId, reason === "removed");
    await service.forgetRoom(roomId).catch((error: unknown) => console.warn("[chat-store] not forgotten:", error));
    return true;
  } catch (error) {
    console.warn("[chat-store] leaveGroup error:", error);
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

/** Somebody else, or another device of the account, ended the membership. */
export function handleKicked(state: ChatState, roomId: string, reason: DeleteReason = "kicked"): void {
  if (state.leavingRooms.has(roomId)) return;
  const room = roomOf(state, roomId);
  if (roomId === state.activeRoomId.value) {
    const name = room?.isGroup && !looksLikeHashName(room.name) ? room.name.replace(/^@/, "") : "";
    useToast().toast(name ? translate("chat.noLongerMemberOf", { name }) : translate("chat.noLongerMember"));
  }
  if (!room) return;
  tombstoneAndRedirect(state, roomId, reason);
  forgetRoom(state, roomId);
}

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
