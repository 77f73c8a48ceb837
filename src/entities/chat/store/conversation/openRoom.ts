/** Opens a room, or closes it. */
import { classifyOpenedRoomHealth, perfMark, perfMeasure } from "#entities/chat/db/index";
import { CLEAR_TYPE } from "#entities/chat/matrix/index";
import { cancelRoomNotification } from "#shared/native/pushData";
import { stateContent } from "../clientRoom";
import { handleRoomAccountData } from "./clearedHistory";
import { setForwarding } from "./forwarding";
import { tombstoneAndRedirect } from "../members/removedRooms";
import { loadProfilesForRoomIds } from "../people/memberProfiles";
import { exitSelectionMode } from "./messageSelection";
import { roomOf } from "../rooms/roomMirror";
import type { ChatState } from "../state";

/** Null closes the open room. Messages are loaded only when the view asks for them. */
export function setActiveRoom(state: ChatState, roomId: string | null): void {
  perfMark("setActiveRoom-start");
  if (roomId !== state.activeRoomId.value) {
    exitSelectionMode(state);
    state.conversation.pinnedMessages.value = [];
    state.conversation.pinnedMessageIndex.value = 0;
  }
  void state.chatDbKitRef.value?.eventWriter.flushWriteBuffer();
  state.activeRoomId.value = roomId;
  if (roomId) {
    state.conversation.openRequests.value++;
    prepareRoom(state, roomId);
  }
  perfMark("setActiveRoom-end");
  perfMeasure("setActiveRoom", "setActiveRoom-start", "setActiveRoom-end");
}

/**
 * For a room that has to be created or joined first. Returns a function that opens it, unless the user has opened another one
 * since: the rest of a text that is being typed there would go to the wrong people.
 */
export function createRoomOpener(state: ChatState): (roomId: string) => void {
  const request = ++state.conversation.openRequests.value;
  return (roomId) => {
    if (request === state.conversation.openRequests.value) setActiveRoom(state, roomId);
  };
}

/** `foundText` is what the user searched for: the chat marks it. */
export function openAtMessage(state: ChatState, roomId: string, id: string, foundText = ""): void {
  state.conversation.wantedMessage.value = { roomId, id, foundText };
  setActiveRoom(state, roomId);
}

/** Puts the messages to forward into the composer of the room that the user has chosen. */
export function forwardInto(state: ChatState, roomId: string): void {
  const { pendingForwarding } = state.conversation;
  if (pendingForwarding.value) setForwarding(state, roomId, pendingForwarding.value);
  pendingForwarding.value = null;
  exitSelectionMode(state); // also if this room is open already: the selection hides its composer
  setActiveRoom(state, roomId);
}

function prepareRoom(state: ChatState, roomId: string): void {
  state.chatDbKitRef.value?.retryRoomDecryption(roomId);
  loadProfilesForRoomIds(state, [roomId]);
  if (roomOf(state, roomId)?.membership === "invite") return;
  const room = state.service.getRoom(roomId);
  room
    ?.loadMembersIfNeeded()
    .then(() => loadProfilesForRoomIds(state, [roomId]))
    .catch(() => {}); // the next refresh of the rooms loads the names
  const cleared = room?.getAccountData(CLEAR_TYPE);
  if (cleared) void handleRoomAccountData(state, cleared, room!);
  if (closeIfLeft(state, roomId)) return;
  const unread = roomOf(state, roomId)?.unreadCount ?? 0;
  state.conversation.preOpenUnread.value = { roomId, count: unread };
  void cancelRoomNotification(roomId);
}

/** Closes the room if the account has left it on another device. Returns whether it did. */
function closeIfLeft(state: ChatState, roomId: string): boolean {
  if (!state.roomsInitialized.value) return false;
  const { service } = state;
  const room = service.getRoom(roomId);
  if (!room) return false;
  // not from `getMyMembership`: it returns "leave" until the client has received the account's membership
  const membership = stateContent(room, "m.room.member", service.getUserId() ?? "")?.membership;
  const health = classifyOpenedRoomHealth(true, membership);
  if (health.action === "keep") return false;
  console.warn("[chat-store] selfHeal: membership is", membership, "— tombstoning", roomId);
  tombstoneAndRedirect(state, roomId, health.reason);
  return true;
}

/** How many messages were unread when the room was opened. */
export function getPreOpenUnreadCount(state: ChatState, roomId: string): number | undefined {
  const opened = state.conversation.preOpenUnread.value;
  return opened?.roomId === roomId ? opened.count : undefined;
}
