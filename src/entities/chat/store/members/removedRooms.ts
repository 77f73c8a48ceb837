/** Removes rooms that the account has left or was removed from, with their unsent messages and files. */
import { removeDraft } from "#entities/chat/drafts/index";
import { looksLikeHashName } from "#entities/chat/messages/index";
import type { DeleteReason } from "#entities/chat/types";
import { translate } from "#shared/i18n/index";
import { useToast } from "#shared/lib/page/toast";
import { isListed } from "../clientRoom";
import { clearIfDeletedElsewhere, clearHistory } from "../conversation/clearedHistory";
import { setForwarding } from "../conversation/forwarding";
import { hideRow, roomOf } from "../rooms/roomMirror";
import type { ChatState } from "../state";
import { dropInvitations } from "./groupInvitations";

const STORE_RETRY_MS = 3000;

/** Retries while the storage is full, since the server reports the end of a membership only once. */
function storeTombstone(state: ChatState, roomId: string, reason: DeleteReason, deletedUpTo?: number): void {
  const retry = () => {
    const room = state.service.getRoom(roomId);
    const hasRejoined = !!room && isListed(room) && !state.members.leavingRooms.has(roomId);
    if (!hasRejoined) storeTombstone(state, roomId, reason, deletedUpTo);
  };
  state.chatDbKitRef.value?.rooms.tombstoneRoom(roomId, reason, deletedUpTo).catch((error: unknown) => {
    if (state.closeSignal.aborted) return;
    console.warn("[chat-store] tombstoneAndRedirect failed:", error);
    state.timers.start(`tombstone ${roomId}`, STORE_RETRY_MS, retry);
  });
}

/** Removes the room from the list, also for later starts, and closes it. */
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
 * Discards the room's files, its draft and its unsent messages. Received messages stay for a month, in case the account
 * joins again, unless the user has deleted the chat: then those up to `deletedUpTo` are deleted.
 */
export function forgetRoom(state: ChatState, roomId: string, deletedUpTo?: number): void {
  state.chatDbKitRef.value?.history.compareAgain(roomId);
  removeDraft(state.accountAddress.value, roomId);
  setForwarding(state, roomId);
  state.chatDbKitRef.value?.db.onMessagesDeleted?.(roomId);
  // otherwise unsent messages would go out by themselves if the user joins again, maybe weeks later
  state.chatDbKitRef.value?.outbox
    .declineRoom(roomId)
    .catch((error: unknown) => console.warn("[chat-store] unsent messages not discarded:", error));
  if (deletedUpTo)
    clearHistory(state, roomId, deletedUpTo).catch((error: unknown) =>
      console.warn("[chat-store] deleted chat not emptied:", error),
    );
}

/** Called when another person or another device of the account has ended the membership. */
export function handleKicked(state: ChatState, roomId: string, reason: DeleteReason = "kicked"): void {
  if (state.members.leavingRooms.has(roomId)) return;
  const room = roomOf(state, roomId);
  if (!room) return;
  const { service } = state;
  const member = service.getRoom(roomId)?.currentState.getStateEvents("m.room.member", service.getUserId() ?? "");
  const hasLeftElsewhere = service.isMe(member?.getSender() ?? "");
  if (roomId === state.activeRoomId.value && !hasLeftElsewhere) {
    const name = room.isGroup && !looksLikeHashName(room.name) ? room.name.replace(/^@/, "") : "";
    useToast().toast(name ? translate("chat.noLongerMemberOf", { name }) : translate("chat.noLongerMember"));
  }
  tombstoneAndRedirect(state, roomId, reason);
  forgetRoom(state, roomId);
  if (hasLeftElsewhere) void clearIfDeletedElsewhere(state, roomId);
}
