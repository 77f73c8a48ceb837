/**
 * People whose invitation the server has taken, while the client's room does not show it yet: what is written next is for
 * them too.
 */
import { accountHexId } from "#entities/chat/identifiers";
import type { ChatState } from "../state";

/** Changes with the person's membership. */
const entryOf = ({ service }: ChatState, roomId: string, userId: string): string | undefined =>
  service.getRoom(roomId)?.getMember(userId)?.events.member?.getId();

export async function sendInvitation(state: ChatState, roomId: string, userId: string): Promise<void> {
  const before = entryOf(state, roomId, userId);
  await state.service.invite(roomId, userId);
  const invited = state.members.pendingInvites.get(roomId) ?? new Map<string, string | undefined>();
  state.members.pendingInvites.set(roomId, invited.set(userId, before));
}

/** By hex name. */
export function pendingInvitesOf(state: ChatState, roomId: string): string[] {
  const invited = [...(state.members.pendingInvites.get(roomId) ?? [])];
  return invited
    .filter(([userId, before]) => entryOf(state, roomId, userId) === before)
    .map(([userId]) => accountHexId(userId));
}
