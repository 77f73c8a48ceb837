/**
 * Finds or creates the one-to-one room of two people. Both sides compute the same alias from their two ids, so that only one
 * room is created. Strangers can use that alias or name, too: a room is accepted only if the other person is the only other
 * member it ever had. No room is joined to find that out.
 */
import type { Room, RoomMember } from "matrix-js-sdk";
import { getJoinRule, getRoomCreator, type MatrixClientService, MatrixKit } from "#entities/chat/matrix/index";
import { DEFAULT_MATRIX_HOST, matrixId, matrixIdLocalPart } from "#entities/chat/identifiers";
import { directRoomAliasHash } from "#entities/chat/directRoomAlias";
import { hexEncodeName } from "#entities/platform/hexName";
import { sleep } from "#shared/lib/async/timeout";

/** If the aliases of all versions are taken, the room is created without one. */
const MAX_VERSION = 3;
/** Once the client is up to date, the sync returns a new invitation within this time. */
const INVITATION_TIMEOUT_MS = 2000;
const SYNC_TIMEOUT_MS = 20_000;
const CHECK_INTERVAL_MS = 50;

/** Whether the room is forbidden or missing. A lost connection says nothing about it. */
const isInaccessible = (error: unknown) =>
  [403, 404].includes((error as { httpStatus?: number } | null)?.httpStatus ?? 0);

/** The peer as a member, if nobody else but the account has ever been in the room. */
function onlyPeer(service: MatrixClientService, members: RoomMember[], peerId: string): RoomMember | undefined {
  const others = members.filter(({ userId }) => userId !== service.getUserId());
  return others.length === 1 && others[0].userId === peerId ? others[0] : undefined;
}

const isPresent = (member?: RoomMember) => member?.membership === "join" || member?.membership === "invite";

/** The client's rooms with the peer, ordered by: the peer is in it, the account is in it, the age. */
function knownRooms(service: MatrixClientService, peerId: string): Room[] {
  const matrixKit = new MatrixKit(service);
  const rank = (room: Room) => [
    Number(!isPresent(onlyPeer(service, matrixKit.getRoomMembers(room), peerId))),
    Number(room.getMyMembership() !== "join"),
    room.currentState.getStateEvents("m.room.create", "")?.getTs() || Infinity,
  ];
  return service
    .getRooms()
    .filter(
      (room) =>
        matrixKit.canInteractWithRoom(room) &&
        // any other creator was a third member, whom an invitation may not list
        [service.getUserId(), peerId, null].includes(getRoomCreator(room)) &&
        !!onlyPeer(service, matrixKit.getRoomMembers(room), peerId) &&
        matrixKit.isTetatetChat(room) &&
        getJoinRule(room) !== "public",
    )
    .map((room) => ({ room, rank: rank(room) }))
    .sort((a, b) => a.rank[0] - b.rank[0] || a.rank[1] - b.rank[1] || a.rank[2] - b.rank[2])
    .map(({ room }) => room);
}

/** Undefined when the account can't access the room. */
async function unlessInaccessible<T>(request: Promise<T>): Promise<T | undefined> {
  try {
    return await request;
  } catch (error) {
    if (isInaccessible(error)) return undefined;
    throw error;
  }
}

/** The id of a known room with the peer. Joins it if the account was only invited. */
async function joinKnownRoom(service: MatrixClientService, peerId: string): Promise<string | undefined> {
  for (const room of knownRooms(service, peerId)) {
    if (room.getMyMembership() === "join" || (await unlessInaccessible(service.joinRoom(room.roomId))))
      return room.roomId;
  }
  return undefined;
}

/** The id of the new room, or undefined when its alias is taken. */
async function createRoom(
  service: MatrixClientService,
  peerId: string,
  aliasHash: string,
  hasAlias = true,
): Promise<string | undefined> {
  try {
    const { room_id: roomId } = await service.createRoom({
      ...(hasAlias && { room_alias_name: aliasHash }),
      // the enums would need an import of the library at run time
      visibility: "private" as never,
      preset: "trusted_private_chat" as never, // the peer gets the account's own power level
      invite: [peerId],
      name: `#${aliasHash}`,
      initial_state: [{ type: "m.set.encrypted", state_key: "", content: { encrypted: true } }],
    });
    return roomId;
  } catch (error) {
    if ((error as { errcode?: string } | null)?.errcode === "M_ROOM_IN_USE") return undefined;
    throw error;
  }
}

/** Whether the account is in the room or invited to it. Waits for the sync, which may not have returned the room yet. */
async function isInRoom(service: MatrixClientService, roomId: string): Promise<boolean> {
  const isListed = () => ["join", "invite"].includes(service.getRoom(roomId)?.getMyMembership() ?? "");
  const hasJoined = (await service.client!.getJoinedRooms()).joined_rooms.includes(roomId);
  if (hasJoined && !isListed()) service.requestFullSync(); // an earlier sync may have wrongly reported a leave
  let upToDateMs = 0;
  for (let waitedMs = 0; hasJoined || upToDateMs <= INVITATION_TIMEOUT_MS; waitedMs += CHECK_INTERVAL_MS) {
    if (isListed()) return true;
    if (service.isUpToDate()) upToDateMs += CHECK_INTERVAL_MS;
    if (waitedMs > SYNC_TIMEOUT_MS) throw new Error("the sync does not return new rooms");
    await sleep(CHECK_INTERVAL_MS);
  }
  return false;
}

/** The room of the two with this alias, or a new one. Undefined when the alias can't be used. */
async function findOrCreateByAlias(
  service: MatrixClientService,
  peerId: string,
  aliasHash: string,
): Promise<string | undefined> {
  const created = await createRoom(service, peerId, aliasHash);
  if (created) return created;
  const alias = `#${aliasHash}:${DEFAULT_MATRIX_HOST}`;
  const taken = await unlessInaccessible(service.client!.getRoomIdForAlias(alias));
  // the alias may belong to the room with another person whose address begins with the same letters
  if (taken && (await isInRoom(service, taken.room_id))) return await joinKnownRoom(service, peerId);
  return (await service.deleteAlias(alias)) ? await createRoom(service, peerId, aliasHash) : undefined;
}

async function findOrCreate(
  service: MatrixClientService,
  ownId: string,
  peerHexId: string,
  mayCreate: () => Promise<boolean>,
): Promise<string> {
  const peerId = matrixId(peerHexId);
  const known = await joinKnownRoom(service, peerId);
  if (known) return known;
  if (!(await mayCreate())) throw new Error("nobody has this address");
  const aliasHash = (version?: number) => directRoomAliasHash(ownId, peerHexId, version)!;
  for (let version = 1; version <= MAX_VERSION; version++) {
    const roomId = await findOrCreateByAlias(service, peerId, aliasHash(version > 1 ? version : undefined));
    if (roomId) return roomId;
  }
  return (await createRoom(service, peerId, aliasHash(), false))!;
}

const running = new Map<string, Promise<string>>();

/**
 * The id of the room with this person, which is created if there is none. Null for the account's own address, and before the
 * sign-in. Throws when the server can't be reached, and when `mayCreate` forbids a new room. Simultaneous calls for one
 * person share one request, so that a double click creates one room.
 */
export async function findOrCreateDirectRoom(
  service: MatrixClientService,
  address: string,
  mayCreate = async () => true,
): Promise<string | null> {
  const userId = service.getUserId();
  const peerHexId = hexEncodeName(address).toLowerCase();
  const ownId = matrixIdLocalPart(userId);
  if (!userId || ownId === peerHexId) return null;
  const key = `${ownId} ${peerHexId}`;
  const finding =
    running.get(key) ?? findOrCreate(service, ownId, peerHexId, mayCreate).finally(() => running.delete(key));
  running.set(key, finding);
  return await finding;
}
