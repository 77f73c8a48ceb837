/** Blocks people: the server no longer delivers their messages and invitations. */
import { userIdOf } from "#entities/chat/messages/index";
import { sleep } from "#shared/lib/async/timeout";
import { roomOf } from "../rooms/roomMirror";
import type { ChatState } from "../state";
import { declineInvite } from "./leavingRooms";
import { whenInvitationsFetched, updateIgnoredUsers } from "./unignoredUsers";
import { removeRoom } from "./removeForEveryone";

const INVITATIONS_TIMEOUT_MS = 20_000;

async function setIgnored(state: ChatState, address: string, isIgnored: boolean): Promise<boolean> {
  updateIgnoredUsers(state); // the second call compares its list with this one
  try {
    await state.service.setIgnored(userIdOf(address), isIgnored);
  } catch (error) {
    console.warn("[chat-store] block list not changed:", error);
    return false;
  }
  updateIgnoredUsers(state);
  return true;
}

/**
 * Blocks a person, and deletes the conversation or declines the invitation to it. Resolves to whether the person is blocked.
 */
export async function blockPerson(state: ChatState, address: string, roomId: string): Promise<boolean> {
  if (!(await setIgnored(state, address, true))) return false;
  // both show an error when the room can't be left
  if (roomOf(state, roomId)?.membership === "invite") await declineInvite(state, roomId);
  else await removeRoom(state, roomId);
  return true;
}

export const isBlocked = (state: ChatState, address: string): boolean =>
  state.service.isMatrixUserIgnored(userIdOf(address));

/**
 * Resolves to false if the person stays blocked. Waits for their invitations, unless the server is slow: without
 * them, a second conversation with the same person would be created.
 */
export async function unblockPerson(state: ChatState, address: string): Promise<boolean> {
  if (isBlocked(state, address) && !(await setIgnored(state, address, false))) return false;
  await Promise.race([whenInvitationsFetched(state), sleep(INVITATIONS_TIMEOUT_MS)]);
  return true;
}
