/** Whom the account does not want to hear from: their invitations and messages no longer come. */
import { refreshRooms } from "../rooms/refreshRooms";
import type { ChatState } from "../state";
import { removeRoom } from "./removingRooms";
import { userIdOf } from "./roomMembers";

async function setIgnored(state: ChatState, address: string, isIgnored: boolean): Promise<boolean> {
  try {
    await state.service.setIgnored(userIdOf(address), isIgnored);
  } catch (error) {
    console.warn("[chat-store] block list not changed:", error);
    return false;
  }
  refreshRooms(state);
  return true;
}

/** Ends the one-to-one conversation with the person too. */
export async function blockPerson(state: ChatState, address: string, roomId: string): Promise<boolean> {
  return (await setIgnored(state, address, true)) && (await removeRoom(state, roomId));
}

/** True also for somebody who was not blocked. */
export async function unblockPerson(state: ChatState, address: string): Promise<boolean> {
  return !state.service.isMatrixUserIgnored(userIdOf(address)) || (await setIgnored(state, address, false));
}
