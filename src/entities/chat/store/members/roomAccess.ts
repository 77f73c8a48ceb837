/** Who can come into a room, and how many are in it. */
import { getJoinRule, getMatrixClientService } from "#entities/chat/matrix/index";
import { readHistoryVisibility, stateContent } from "../clientRoom";
import { roomOf } from "../rooms/roomIndex";
import type { ChatState } from "../state";

export const isRoomPublic = (roomId: string): boolean =>
  getJoinRule(getMatrixClientService().getRoom(roomId)) === "public";

export function isRoomShareableByLink(state: ChatState, roomId: string): boolean {
  const room = getMatrixClientService().getRoom(roomId);
  const visibility = room ? readHistoryVisibility(room) : state.storedRoomMap.value.get(roomId)?.historyVisibility;
  return visibility === "world_readable" || isRoomPublic(roomId);
}

/** As far as the client knows. */
export function isBannedFromRoom(roomId: string, userId: string): boolean {
  const room = getMatrixClientService().getRoom(roomId);
  return !!room && stateContent(room, "m.room.member", userId)?.membership === "ban";
}

export function getRoomMemberCount(state: ChatState, roomId: string): number {
  return (
    getMatrixClientService().getRoom(roomId)?.getJoinedMemberCount() || (roomOf(state, roomId)?.members.length ?? 0)
  );
}
