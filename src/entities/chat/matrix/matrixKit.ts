import type { Room, RoomMember } from "matrix-js-sdk";
import { matrixId, matrixIdLocalPart } from "#entities/chat/identifiers";
import { directRoomAliasHash } from "#entities/chat/directRoomAlias";
import type { MatrixClientService } from "./clientService";
import { getJoinRule } from "./powerLevels";

const DIRECT_ALIAS = /^#[0-9a-f]{56}:/;
const DIRECT_NAME = /^#[0-9a-f]{56}$/;

/** If somebody else had taken the alias, the two use the next version of it: see `directRoom.ts`. */
const ALIAS_VERSIONS = [undefined, 2, 3];

/** Whether a room is one-to-one. */
const knownDirect = new WeakMap<Room, boolean>();

/** Tells one-to-one conversations from groups, and finds them. */
export class MatrixKit {
  constructor(private matrixService: MatrixClientService) {}

  /** Whether the room is a one-to-one conversation. */
  isTetatetChat(room: Room): boolean {
    const known = knownDirect.get(room);
    if (known !== undefined) return known;
    const name = room.name ?? "";
    const alias = room.getCanonicalAlias() ?? "";
    const members = this.getRoomMembers(room);
    const [a, b] = members.map((member) => matrixIdLocalPart(member.userId));
    const isDirect =
      DIRECT_ALIAS.test(alias) ||
      (DIRECT_NAME.test(name) && getJoinRule(room) !== "public") ||
      (members.length === 2 && this.isNamedAfter(room, a, b));
    if (members.length > 1 || isDirect) knownDirect.set(room, isDirect);
    return isDirect;
  }

  /** For a room that was one-to-one before, since the other person can change its name and alias. */
  keepTetatet(room: Room): void {
    knownDirect.set(room, true);
  }

  /**
   * Whether the room's name or alias is the one that these two people, given by hex name, derive for their
   * conversation.
   */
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
      const userIds = this.getRoomMembers(room).map(({ userId }) => userId);
      if (userIds.length !== 2 || userIds.sort().join() !== wanted) return false;
      return getJoinRule(room) !== "public" && this.canInteractWithRoom(room);
    });
    return found?.name.replace("#", "") ?? null;
  }

  /** The name of the two people's one-to-one room, without "#"; null if both are the same person. */
  tetatetId(a: { id: string }, b: { id: string }, version?: number): string | null {
    return (version ? null : this.findOneToOneRoom(a.id, b.id)) ?? directRoomAliasHash(a.id, b.id, version);
  }

  /** Members of any state: joined, invited, left or banned. */
  getRoomMembers(room: Room): RoomMember[] {
    return room.currentState?.getMembers() ?? [];
  }

  matrixId(localPart: string, serverName?: string): string {
    return matrixId(localPart, serverName);
  }
}
