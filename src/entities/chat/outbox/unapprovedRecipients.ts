/**
 * Who could read a text, and the user has not agreed to: a private room may be public by now, and a conversation of two
 * have a third member. On a new device nothing leaves in clear that the user hasn't been told of on this one.
 */
import type { Room } from "matrix-js-sdk";
import { MatrixKit, type MatrixClientService } from "#entities/chat/matrix/index";
import type { LocalRoom } from "#entities/chat/types";
import { accountHexId } from "#entities/chat/identifiers";
import { hasUserConsent, isSentUnencrypted } from "./unencryptedRooms";

export const EVERYBODY = "everybody";

/** In a conversation of two: hex names of those for whom texts are. */
export function recipientsOf({ peer, readers = {} }: LocalRoom): string[] | undefined {
  return peer ? [peer, ...Object.keys(readers).filter((id) => readers[id])] : undefined;
}

/** Hex names of those who are in the room or invited to it. */
const presentIn = (room: Room): string[] =>
  room.currentState
    .getStateEvents("m.room.member")
    .filter((event) => ["join", "invite"].includes(event.getContent().membership ?? ""))
    .map((event) => accountHexId(event.getStateKey()!));

/** Whether it is still to be stored who the two of a conversation are, as just after its invitation was accepted. */
export function areMembersOutdated(service: MatrixClientService, room: Room, row: LocalRoom): boolean {
  if (row.peer || !new MatrixKit(service).isTetatetChat(room)) return false;
  const stored = [...row.members, ...(row.invitedMembers ?? [])];
  return presentIn(room).some((id) => !stored.includes(id));
}

/** Those about whom the user has not been asked yet, as `LocalRoom.newReaders` has them. */
export function findUnapprovedRecipients(service: MatrixClientService, room: Room, row: LocalRoom): string | undefined {
  if (row.peer) {
    const known = [accountHexId(service.getUserId() ?? ""), row.peer, ...Object.keys(row.readers ?? {})];
    return (
      presentIn(room)
        .filter((id) => !known.includes(id))
        .join() || undefined
    );
  }
  return !hasUserConsent(room, row) && isSentUnencrypted(service, room) ? EVERYBODY : undefined;
}
