import type { Room } from "matrix-js-sdk";
import { getJoinRule } from "#entities/chat/matrix/index";

/** Groups with this many joined members or more are not encrypted. */
const MEMBER_LIMIT = 50;

/**
 * Public groups are not encrypted, since anybody can join, nor are large ones, since texts are encrypted for each
 * member.
 */
export const isUnencryptedGroup = (joinRule: string | undefined, joinedMembers: number): boolean =>
  joinRule === "public" || joinedMembers >= MEMBER_LIMIT;

/** Only for groups: a one-to-one conversation is always encrypted. */
export function isUnencryptedRoom(room: Room): boolean {
  const joinRule = getJoinRule(room);
  if (!isUnencryptedGroup(joinRule, room.getJoinedMemberCount())) return false;
  // The server could report a wrong count to turn off encryption, so the members themselves are counted, too.
  const members = room.currentState.getStateEvents("m.room.member");
  const joined = members.filter((event) => event.getContent().membership === "join");
  return isUnencryptedGroup(joinRule, joined.length);
}
