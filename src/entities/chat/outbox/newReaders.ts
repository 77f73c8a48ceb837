/**
 * Who could read a text now, and could not when the room was what its row remembers. The server and the room's administrators
 * can make a private room a public one, and put people into a conversation of two.
 */
import type { Room } from "matrix-js-sdk";
import { getJoinRule, type MatrixClientService } from "#entities/chat/matrix/index";
import type { LocalRoom } from "#entities/chat/types";
import { accountHexId } from "#shared/lib/chatIdentifiers";
import { isSentInClear } from "./openRooms";

export const EVERYBODY = "everybody";

/** In a conversation of two: hex names of those for whom texts are. */
export function readersOf({ peer, readers = {} }: LocalRoom): string[] | undefined {
  return peer ? [peer, ...Object.keys(readers).filter((id) => readers[id])] : undefined;
}

/**
 * Whether the account knew it as a private room, as a device can tell that has not seen it then. Only groups of those who are
 * let in grow too large; one that is open to all was opened later by somebody else.
 */
export function wasPrivate(room: Room, userId: string, { isNewHere = false } = {}): boolean {
  if (getJoinRule(room) !== "public") return true;
  const rules = room.currentState.getStateEvents("m.room.join_rules", "");
  const entry = room.currentState.getStateEvents("m.room.member", userId);
  if (!rules || !entry || rules.getSender() === userId) return false;
  const hidesItsTime = entry.getPrevContent().membership === "join"; // the name has changed since
  return rules.getTs() > entry.getTs() || (isNewHere && hidesItsTime);
}

/** Those about whom the user has not been asked yet, as `LocalRoom.newReaders` has them. */
export function findNewReaders(service: MatrixClientService, room: Room, row: LocalRoom): string | undefined {
  if (row.peer) {
    const known = [accountHexId(service.getUserId() ?? ""), row.peer, ...Object.keys(row.readers ?? {})];
    const present = room.currentState
      .getStateEvents("m.room.member")
      .filter((event) => ["join", "invite"].includes(event.getContent().membership ?? ""))
      .map((event) => accountHexId(event.getStateKey()!));
    return present.filter((id) => !known.includes(id)).join() || undefined;
  }
  const wasEncrypted = row.wasEncrypted || wasPrivate(room, service.getUserId() ?? "");
  return wasEncrypted && !row.isOpen && isSentInClear(service, room) ? EVERYBODY : undefined;
}
