import { retryDelayOf } from "#entities/chat/matrix/index";
import type { DisplayRoom } from "#entities/chat/types";
import { matrixIdLocalPart } from "#entities/chat/identifiers";
import { membersOf } from "../clientRoom";
import type { ChatState } from "../state";

/** Who was in a one-to-one room with the user, when nobody of them is there any more. */
function absentOthers({ service, matrixKit }: ChatState, roomId: string) {
  const room = service.getRoom(roomId);
  if (!room || room.getMyMembership() !== "join" || !matrixKit.value?.isTetatetChat(room)) return [];
  const others = membersOf(room).all.filter(({ userId }) => !service.isMe(userId));
  return others.every(({ membership }) => membership !== "join" && membership !== "invite") ? others : [];
}

/** Where the conversation goes on when the other person has left this room and begun another. Views that read it follow. */
export function newerChatOf(state: ChatState, roomId: string): DisplayRoom | undefined {
  void state.members.roomRules.get(roomId);
  const absent = absentOthers(state, roomId).map(({ userId }) => matrixIdLocalPart(userId));
  if (absent.length !== 1) return undefined;
  return state.rooms.sortedRooms.value.find(
    ({ id, isGroup, members }) => id !== roomId && !isGroup && members.includes(absent[0]),
  );
}

/**
 * When the other person of a one-to-one room has left it, invites them again: else texts would reach nobody and yet read
 * "sent". To be awaited before something is sent into such a room; who only looks into it leaves them alone. Fails when
 * the server can't invite them now, and when the two have a newer room: what waits here is then shown as not sent, and the
 * conversation isn't split.
 * `sentAt`: when a text went out that they may have missed, since the server tells late of who has left.
 */
export async function reinvitePeer(state: ChatState, roomId: string, sentAt = Infinity): Promise<void> {
  const { service } = state;
  // whoever was removed stays out
  const peer = absentOthers(state, roomId).find(
    ({ userId, events: { member }, membership }) =>
      membership === "leave" && member?.getSender() === userId && member.getTs() < sentAt,
  );
  if (!peer) return;
  if (newerChatOf(state, roomId)) throw new Error("The conversation goes on in another room");
  const running =
    state.members.peerInvitations.get(roomId) ??
    service
      .invite(roomId, peer.userId)
      .catch((error: unknown) => {
        if (retryDelayOf(error)) throw error; // later it may work
        console.warn("[chat-store] peer could not be invited again:", error);
      })
      .finally(() => state.members.peerInvitations.delete(roomId));
  state.members.peerInvitations.set(roomId, running);
  await running;
}
