import type { Room, RoomMember } from "matrix-js-sdk";
import { matrixId, matrixIdLocalPart } from "#entities/chat/identifiers";
import { directRoomAliasHash } from "#entities/chat/directRoomAlias";
import type { MatrixClientService } from "./clientService";
import { getJoinRule } from "./powerLevels";

const DIRECT_ALIAS = /^#[0-9a-f]{56}:/;
const DIRECT_NAME = /^#[0-9a-f]{56}$/;

/** An alias that was taken has made them use another one: see `directRoom.ts`. */
const ALIAS_VERSIONS = [undefined, 2, 3];

/** Rooms found to be one-to-one or not; the answer stays for the room's life. */
const knownAnswers = new WeakMap<Room, boolean>();

/** Tells what kind of room a room is. */
export class MatrixKit {
  constructor(private matrixService: MatrixClientService) {}

  /** Whether the room is a one-to-one conversation. */
  isTetatetChat(room: Room): boolean {
    const known = knownAnswers.get(room);
    if (known !== undefined) return known;
    const name = room.name ?? "";
    const alias = room.getCanonicalAlias() ?? "";
    const members = this.getRoomMembers(room);
    const [a, b] = members.map((member) => matrixIdLocalPart(member.userId));
    // The patterns first: comparing with the members means going through all rooms.
    const answer =
      DIRECT_ALIAS.test(alias) ||
      (DIRECT_NAME.test(name) && getJoinRule(room) !== "public") ||
      (members.length === 2 && this.isNamedAfter(room, a, b));
    if (members.length > 1 || answer) knownAnswers.set(room, answer);
    return answer;
  }

  /** For a room that the account has known as one-to-one: the other side can give it another name and alias. */
  keepTetatet(room: Room): void {
    knownAnswers.set(room, true);
  }

  /** Whether its name or alias is the one that these two, by hex name, compute for their conversation. */
  isNamedAfter(room: Room, a: string, b: string): boolean {
    const alias = room.getCanonicalAlias();
    if (!room.name?.startsWith("#") && !alias) return false;
    const ids = ALIAS_VERSIONS.map((version) => directRoomAliasHash(a, b, version));
    return ids.some((id) => !!id && (room.name === `#${id}` || !!alias?.includes(id)));
  }

  canInteractWithRoom(room: Room): boolean {
    return ["join", "invite"].includes(room.getMyMembership());
  }

  /** The name, without "#", of a room that the two users already share. */
  findOneToOneRoom(a: string, b: string): string | null {
    const wanted = [matrixId(a), matrixId(b)].sort().join();
    const found = this.matrixService.getRooms().find((room) => {
      const members = this.getRoomMembers(room);
      return (
        members.length === 2 &&
        wanted ===
          members
            .map((member) => member.userId)
            .sort()
            .join() &&
        getJoinRule(room) !== "public" &&
        this.canInteractWithRoom(room)
      );
    });
    return found?.name.replace("#", "") ?? null;
  }

  /** What a one-to-one room of the two is called, without "#"; null for a user with oneself. */
  tetatetId(a: { id: string }, b: { id: string }, version?: number): string | null {
    return (version ? null : this.findOneToOneRoom(a.id, b.id)) ?? directRoomAliasHash(a.id, b.id, version);
  }

  /** Everybody with any membership: joined, invited, left or banned. */
  getRoomMembers(room: Room): RoomMember[] {
    return room.currentState?.getMembers() ?? [];
  }

  matrixId(localPart: string, serverName?: string): string {
    return matrixId(localPart, serverName);
  }
}
