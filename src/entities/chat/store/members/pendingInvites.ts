/** Invitations that no sync has returned yet. Messages are encrypted for these people already. */
import { accountHexId } from "#entities/chat/identifiers";
import type { ChatState } from "../state";

const membershipEventId = ({ service }: ChatState, roomId: string, userId: string): string | undefined =>
  service.getRoom(roomId)?.getMember(userId)?.events.member?.getId();

export async function sendInvitation(state: ChatState, roomId: string, userId: string): Promise<void> {
  const before = membershipEventId(state, roomId, userId);
  await state.service.invite(roomId, userId);
  const invited = state.members.pendingInvites.get(roomId) ?? new Map<string, string | undefined>();
  state.members.pendingInvites.set(roomId, invited.set(userId, before));
}

/** Hex names of the people whose membership event has not changed since the invitation. */
export function pendingInvitesOf(state: ChatState, roomId: string): string[] {
  const invited = [...(state.members.pendingInvites.get(roomId) ?? [])];
  return invited
    .filter(([userId, before]) => membershipEventId(state, roomId, userId) === before)
    .map(([userId]) => accountHexId(userId));
}
