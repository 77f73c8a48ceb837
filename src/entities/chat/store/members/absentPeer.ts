import { membersOf } from "../clientRoom";
import type { ChatState } from "../state";

/**
 * When the other person of a one-to-one room has left it, invites them again: else texts would reach nobody and yet read
 * "sent". To be awaited before something is sent into such a room; who only looks into it leaves them alone.
 */
export async function inviteAbsentPeer(state: ChatState, roomId: string): Promise<void> {
  const { service } = state;
  const room = service.getRoom(roomId);
  if (!room || room.getMyMembership() !== "join" || !state.matrixKit.value?.isTetatetChat(room)) return;
  const others = membersOf(room).all.filter(({ userId }) => !service.isMe(userId));
  const isAlone = others.every(({ membership }) => membership !== "join" && membership !== "invite");
  // whoever was removed stays out
  const peer = others.find(
    ({ userId, events, membership }) => membership === "leave" && events.member?.getSender() === userId,
  );
  if (!isAlone || !peer) return;
  const running =
    state.peerInvitations.get(roomId) ??
    service
      .invite(roomId, peer.userId)
      .catch((error: unknown) => console.warn("[chat-store] peer could not be invited again:", error))
      .finally(() => state.peerInvitations.delete(roomId));
  state.peerInvitations.set(roomId, running);
  await running;
}
