/** Who can join a room, and how many members it has. */
import { getJoinRule } from "#entities/chat/matrix/index";
import { readHistoryVisibility, stateContent } from "../clientRoom";
import { roomOf } from "../rooms/roomMirror";
import type { ChatState } from "../state";

/** False for a conversation of two, whatever its join rules say. Reactive. */
export function isRoomPublic(state: ChatState, roomId: string): boolean {
  void state.members.roomRules.get(roomId);
  const room = state.service.getRoom(roomId);
  if (getJoinRule(room) !== "public" || roomOf(state, roomId)?.peer) return false;
  return !state.matrixKit.value?.isTetatetChat(room!);
}

export function isRoomShareableByLink(state: ChatState, roomId: string): boolean {
  const room = state.service.getRoom(roomId);
  const visibility = room ? readHistoryVisibility(room) : roomOf(state, roomId)?.historyVisibility;
  return visibility === "world_readable" || isRoomPublic(state, roomId);
}

/** As far as the client knows. */
export function isBannedFromRoom(state: ChatState, roomId: string, userId: string): boolean {
  const room = state.service.getRoom(roomId);
  return !!room && stateContent(room, "m.room.member", userId)?.membership === "ban";
}

export function getRoomMemberCount(state: ChatState, roomId: string): number {
  return state.service.getRoom(roomId)?.getJoinedMemberCount() || (roomOf(state, roomId)?.members.length ?? 0);
}
