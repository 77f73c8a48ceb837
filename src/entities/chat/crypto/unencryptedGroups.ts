import type { Room } from "matrix-js-sdk";
import { getJoinRule } from "#entities/chat/matrix/index";

/** Groups with this many joined members or more are not encrypted. */
const MEMBER_LIMIT = 50;

/** Whether a group's texts are for everybody: all can enter, or it is too large to encrypt for each member. */
export const isUnencryptedGroup = (joinRule: string | undefined, joinedMembers: number): boolean =>
  joinRule === "public" || joinedMembers >= MEMBER_LIMIT;

/** The same for a room that the client has. Whoever asks must know that it is no conversation of two. */
export function isUnencryptedRoom(room: Room): boolean {
  const joinRule = getJoinRule(room);
  if (!isUnencryptedGroup(joinRule, room.getJoinedMemberCount())) return false;
  // The server's count alone is not enough: each of them must have come in.
  const members = room.currentState.getStateEvents("m.room.member");
  const joined = members.filter((event) => event.getContent().membership === "join");
  return isUnencryptedGroup(joinRule, joined.length);
}
