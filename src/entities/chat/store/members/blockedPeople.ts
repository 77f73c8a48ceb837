/** Whom the account does not want to hear from: their invitations and messages no longer come. */
import { userIdOf } from "#entities/chat/messages/index";
import { sleep } from "#shared/lib/async/timeout";
import { roomOf } from "../rooms/roomMirror";
import type { ChatState } from "../state";
import { declineInvite } from "./leavingRooms";
import { whenInvitationsFetched, updateIgnoredUsers } from "./unignoredUsers";
import { removeRoom } from "./removeForEveryone";

const HEARING_MS = 20_000;

async function setIgnored(state: ChatState, address: string, isIgnored: boolean): Promise<boolean> {
  updateIgnoredUsers(state); // whom this releases is seen by comparing the lists
  try {
    await state.service.setIgnored(userIdOf(address), isIgnored);
  } catch (error) {
    console.warn("[chat-store] block list not changed:", error);
    return false;
  }
  updateIgnoredUsers(state);
  return true;
}

/** Whether the person is blocked now; the one-to-one conversation with them ends too, or their invitation to it. */
export async function blockPerson(state: ChatState, address: string, roomId: string): Promise<boolean> {
  if (!(await setIgnored(state, address, true))) return false;
  const isInvitation = roomOf(state, roomId)?.membership === "invite";
  await (isInvitation ? declineInvite : removeRoom)(state, roomId); // tells by itself when the room can't be left
  return true;
}

export const isBlocked = (state: ChatState, address: string): boolean =>
  state.service.isMatrixUserIgnored(userIdOf(address));

/**
 * True also for somebody who was not blocked. Their invitations are there then, unless the server is slow: else a second chat
 * with them would begin.
 */
export async function unblockPerson(state: ChatState, address: string): Promise<boolean> {
  if (isBlocked(state, address) && !(await setIgnored(state, address, false))) return false;
  await Promise.race([whenInvitationsFetched(state), sleep(HEARING_MS)]);
  return true;
}
