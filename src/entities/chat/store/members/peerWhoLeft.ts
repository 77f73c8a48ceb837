import { retryDelayOf } from "#entities/chat/matrix/index";
import type { DisplayRoom } from "#entities/chat/types";
import { matrixIdLocalPart } from "#entities/chat/identifiers";
import { isBetweenTwo, isListed, membersOf } from "../clientRoom";
import type { ChatState } from "../state";

/** The former members of a one-to-one room, if the account is alone in it now. */
function formerMembers({ service, matrixKit }: ChatState, roomId: string) {
  const room = service.getRoom(roomId);
  if (!room || room.getMyMembership() !== "join" || !matrixKit.value?.isTetatetChat(room)) return [];
  const others = membersOf(room).all.filter(({ userId }) => !service.isMe(userId));
  return others.every(({ membership }) => membership !== "join" && membership !== "invite") ? others : [];
}

/** The newer room with the same person, if that person has left this one. Reactive. */
export function newerChatOf(state: ChatState, roomId: string): DisplayRoom | undefined {
  void state.members.roomRules.get(roomId);
  const former = formerMembers(state, roomId).map(({ userId }) => matrixIdLocalPart(userId));
  if (former.length !== 1) return undefined;
  return state.rooms.sortedRooms.value.find(
    ({ id, isGroup, members }) => id !== roomId && !isGroup && members.includes(former[0]),
  );
}

/** Whether the person is in another one-to-one room. After a sync, the client knows that before the room list does. */
const isInOtherChat = ({ service, matrixKit }: ChatState, roomId: string, userId: string): boolean =>
  service.getRooms().some((room) => {
    const isMember = room.roomId !== roomId && isListed(room) && room.getMember(userId)?.membership === "join";
    return isMember && isBetweenTwo(room, matrixKit.value!);
  });

/**
 * Invites the other person again if they have left the one-to-one room: otherwise messages would be shown as sent, but reach
 * nobody. The outbox awaits this before it sends. Rejects when the server can't invite them now, and when the two have a
 * newer room: then the message fails, and the conversation isn't split.
 *
 * `sentAt` is the time of a message that was sent before the client knew that the person had left. They are invited only if
 * they had left before it.
 */
export async function reinvitePeer(state: ChatState, roomId: string, sentAt = Infinity): Promise<void> {
  const { service } = state;
  const former = formerMembers(state, roomId);
  // a person who was removed by an administrator isn't invited again
  const peer = former.find(
    ({ userId, events: { member }, membership }) =>
      membership === "leave" && member?.getSender() === userId && member.getTs() < sentAt,
  );
  if (!peer) return;
  if (former.length === 1 && isInOtherChat(state, roomId, peer.userId))
    throw new Error("The conversation goes on in another room");
  const running =
    state.members.peerInvitations.get(roomId) ??
    service
      .invite(roomId, peer.userId)
      .catch((error: unknown) => {
        if (retryDelayOf(error)) throw error; // the outbox tries again
        console.warn("[chat-store] peer could not be invited again:", error);
      })
      .finally(() => state.members.peerInvitations.delete(roomId));
  state.members.peerInvitations.set(roomId, running);
  await running;
}
