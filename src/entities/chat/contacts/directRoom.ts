/**
 * The one room of two people. Whoever makes it invites the other, and both sides compute the same alias from their two
 * ids, so that it isn't made twice. Alias and name prove nothing: a room counts only when the wanted person is the one
 * other member it ever had, and none is entered to find that out.
 */
import type { Room, RoomMember } from "matrix-js-sdk";
import { getJoinRule, getRoomCreator, type MatrixClientService, MatrixKit } from "#entities/chat/matrix/index";
import { DEFAULT_MATRIX_HOST, matrixId, matrixIdLocalPart } from "#entities/chat/identifiers";
import { directRoomAliasHash } from "#entities/chat/directRoomAlias";
import { hexEncodeName } from "#entities/platform/hexName";
import { sleep } from "#shared/lib/async/timeout";

/** With all of these taken, the room is made without an alias. */
const MAX_VERSION = 3;
/** An invitation that was sent just now has come by then. */
const INVITATION_MS = 2000;
const CONNECTING_MS = 20_000;
const CHECK_MS = 50;

/** Forbidden, or not there: no later attempt changes that. A lost network, say, tells nothing about the room. */
const isDead = (error: unknown) => [403, 404].includes((error as { httpStatus?: number } | null)?.httpStatus ?? 0);

/** The peer as a member, when nobody else but the two ever was in the room. */
function onlyPeer(service: MatrixClientService, members: RoomMember[], peerId: string): RoomMember | undefined {
  const others = members.filter(({ userId }) => userId !== service.getUserId());
  return others.length === 1 && others[0].userId === peerId ? others[0] : undefined;
}

const isPresent = (member?: RoomMember) => member?.membership === "join" || member?.membership === "invite";

/** Rooms with the peer that the client knows, the best first: the peer is there, we are there, the oldest. */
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
        [service.getUserId(), peerId, null].includes(getRoomCreator(room)) && // an invitation doesn't tell of other members
        !!onlyPeer(service, matrixKit.getRoomMembers(room), peerId) &&
        matrixKit.isTetatetChat(room) &&
        getJoinRule(room) !== "public",
    )
    .map((room) => ({ room, rank: rank(room) }))
    .sort((a, b) => a.rank[0] - b.rank[0] || a.rank[1] - b.rank[1] || a.rank[2] - b.rank[2])
    .map(({ room }) => room);
}

/** Nothing when the room is dead for us. */
async function unlessDead<T>(request: Promise<T>): Promise<T | undefined> {
  try {
    return await request;
  } catch (error) {
    if (isDead(error)) return undefined;
    throw error;
  }
}

/** The known room with the peer, entered if we were only invited. */
async function enterKnownRoom(service: MatrixClientService, peerId: string): Promise<string | undefined> {
  for (const room of knownRooms(service, peerId)) {
    if (room.getMyMembership() === "join" || (await unlessDead(service.joinRoom(room.roomId)))) return room.roomId;
  }
  return undefined;
}

/** The id of the new room, or nothing when its alias is taken. */
async function create(
  service: MatrixClientService,
  peerId: string,
  aliasHash: string,
  hasAlias = true,
): Promise<string | undefined> {
  try {
    const { room_id: roomId } = await service.createRoom({
      ...(hasAlias && { room_alias_name: aliasHash }),
      // enums that only a run-time import of the library would give
      visibility: "private" as never,
      preset: "trusted_private_chat" as never, // the peer gets our own rank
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

/** Whether we are in the room or invited to it, which the sync may be about to tell. */
async function concernsUs(service: MatrixClientService, roomId: string): Promise<boolean> {
  const isListed = () => ["join", "invite"].includes(service.getRoom(roomId)?.getMyMembership() ?? "");
  const isIn = (await service.client!.getJoinedRooms()).joined_rooms.includes(roomId);
  if (isIn && !isListed()) service.requestFullSync(); // an earlier sync may have said that we left
  for (let waited = 0, connected = 0; isIn || connected <= INVITATION_MS; waited += CHECK_MS) {
    if (isListed()) return true;
    if (service.isUpToDate()) connected += CHECK_MS;
    if (waited > CONNECTING_MS) throw new Error("the server does not tell of new rooms");
    await sleep(CHECK_MS);
  }
  return false;
}

/** The room of the two behind the alias, or a new one under that alias if it can be had. */
async function takeAlias(service: MatrixClientService, peerId: string, aliasHash: string): Promise<string | undefined> {
  const created = await create(service, peerId, aliasHash);
  if (created) return created;
  const alias = `#${aliasHash}:${DEFAULT_MATRIX_HOST}`;
  const taken = await unlessDead(service.client!.getRoomIdForAlias(alias));
  // It may be the one with somebody else whose address begins alike.
  if (taken && (await concernsUs(service, taken.room_id))) return await enterKnownRoom(service, peerId);
  return (await service.deleteAlias(alias)) ? await create(service, peerId, aliasHash) : undefined;
}

async function findOrCreate(
  service: MatrixClientService,
  ownId: string,
  peerHexId: string,
  mayCreate: () => Promise<boolean>,
): Promise<string> {
  const peerId = matrixId(peerHexId);
  const known = await enterKnownRoom(service, peerId);
  if (known) return known;
  if (!(await mayCreate())) throw new Error("nobody has this address");
  const aliasHash = (version?: number) => directRoomAliasHash(ownId, peerHexId, version)!;
  for (let version = 1; version <= MAX_VERSION; version++) {
    const roomId = await takeAlias(service, peerId, aliasHash(version > 1 ? version : undefined));
    if (roomId) return roomId;
  }
  return (await create(service, peerId, aliasHash(), false))!;
}

const running = new Map<string, Promise<string>>();

/**
 * The id of the room with that person, made when there is none; null for oneself and before sign-in. Throws when the
 * server cannot be asked, and when `mayCreate` forbids a new room. Calls for one person share their work, so that a double
 * click makes one room.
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
