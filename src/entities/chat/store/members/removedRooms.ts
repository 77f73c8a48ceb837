/** How a room leaves the list for good. */
import { removeDraft } from "#entities/chat/drafts/index";
import { looksLikeHashName } from "#entities/chat/messages/index";
import type { DeleteReason } from "#entities/chat/types";
import { translate } from "#shared/i18n/index";
import { useToast } from "#shared/lib/page/toast";
import { isListed } from "../clientRoom";
import { clearIfDeletedElsewhere, clearHistory } from "../conversation/clearedHistory";
import { recheckRoom } from "../conversation/findGaps";
import { setForwarding } from "../conversation/forwarding";
import { hideRow, roomOf } from "../rooms/roomMirror";
import type { ChatState } from "../state";
import { dropInvitations } from "./groupInvitations";

const AGAIN_MS = 3000;

/** The device may be short of storage for a moment, and nobody will tell again that the room is gone. */
function storeTombstone(state: ChatState, roomId: string, reason: DeleteReason, deletedUpTo?: number): void {
  const again = () => {
    const room = state.service.getRoom(roomId);
    const isBack = !!room && isListed(room) && !state.members.leavingRooms.has(roomId);
    if (!isBack) storeTombstone(state, roomId, reason, deletedUpTo);
  };
  state.chatDbKitRef.value?.rooms.tombstoneRoom(roomId, reason, deletedUpTo).catch((error: unknown) => {
    if (state.closeSignal.aborted) return;
    console.warn("[chat-store] tombstoneAndRedirect failed:", error);
    state.timers.start(`tombstone ${roomId}`, AGAIN_MS, again);
  });
}

/** Marks the stored room as left, so that it stays out of the list after a restart, and removes it here. */
export function tombstoneAndRedirect(
  state: ChatState,
  roomId: string,
  reason: DeleteReason,
  deletedUpTo?: number,
): void {
  storeTombstone(state, roomId, reason, deletedUpTo);
  void dropInvitations(state, roomId);
  hideRow(state, roomId);
  if (state.activeRoomId.value === roomId) state.activeRoomId.value = null;
}

/**
 * The room is gone: so are its files, and what was typed or to be forwarded there. Its messages stay for a month, should it come back, but not
 * those of a chat that the user has deleted.
 */
export function forgetRoom(state: ChatState, roomId: string, deletedUpTo?: number): void {
  recheckRoom(state, roomId);
  removeDraft(state.accountAddress.value, roomId);
  setForwarding(state, roomId);
  state.chatDbKitRef.value?.db.onMessagesDeleted?.(roomId);
  // else it would go out by itself should the user come back, maybe weeks later
  state.chatDbKitRef.value?.outbox
    .declineRoom(roomId)
    .catch((error: unknown) => console.warn("[chat-store] unsent messages not given up:", error));
  if (deletedUpTo)
    clearHistory(state, roomId, deletedUpTo).catch((error: unknown) =>
      console.warn("[chat-store] deleted chat not emptied:", error),
    );
}

/** Somebody else, or another device of the account, ended the membership. */
export function handleKicked(state: ChatState, roomId: string, reason: DeleteReason = "kicked"): void {
  if (state.members.leavingRooms.has(roomId)) return;
  const room = roomOf(state, roomId);
  if (!room) return;
  const { service } = state;
  const end = service.getRoom(roomId)?.currentState.getStateEvents("m.room.member", service.getUserId() ?? "");
  const isOwnDoing = service.isMe(end?.getSender() ?? "");
  if (roomId === state.activeRoomId.value && !isOwnDoing) {
    const name = room.isGroup && !looksLikeHashName(room.name) ? room.name.replace(/^@/, "") : "";
    useToast().toast(name ? translate("chat.noLongerMemberOf", { name }) : translate("chat.noLongerMember"));
  }
  tombstoneAndRedirect(state, roomId, reason);
  forgetRoom(state, roomId);
  if (isOwnDoing) void clearIfDeletedElsewhere(state, roomId);
}
