/**
 * Finds recipients that the user has not agreed to: a private room may have become public, or a chat of two may have a third
 * member. The user is asked on each device before it sends the first unencrypted message to a room.
 */
import type { Room } from "matrix-js-sdk";
import { MatrixKit, type MatrixClientService } from "#entities/chat/matrix/index";
import type { LocalRoom } from "#entities/chat/types";
import { accountHexId } from "#entities/chat/identifiers";
import { hasUserConsent, isSentUnencrypted } from "./unencryptedRooms";

export const EVERYBODY = "everybody";

/** The hex names of the recipients in a chat of two: the other person, and those whom the user has added. */
export function recipientsOf({ peer, readers = {} }: LocalRoom): string[] | undefined {
  return peer ? [peer, ...Object.keys(readers).filter((id) => readers[id])] : undefined;
}

/** The hex names of joined and invited members. */
const presentIn = (room: Room): string[] =>
  room.currentState
    .getStateEvents("m.room.member")
    .filter((event) => ["join", "invite"].includes(event.getContent().membership ?? ""))
    .map((event) => accountHexId(event.getStateKey()!));

/** Whether the stored members of a chat of two are outdated, as they are just after its invitation was accepted. */
export function areMembersOutdated(service: MatrixClientService, room: Room, row: LocalRoom): boolean {
  if (row.peer || !new MatrixKit(service).isTetatetChat(room)) return false;
  const stored = [...row.members, ...(row.invitedMembers ?? [])];
  return presentIn(room).some((id) => !stored.includes(id));
}

/** The recipients that the user has not been asked about, in the format of `LocalRoom.newReaders`. */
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
