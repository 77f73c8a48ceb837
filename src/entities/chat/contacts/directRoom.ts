/**
 * The one room of two people. Both sides compute the same alias from their two ids, so whoever comes second finds the
 * room of the first. But anybody may take an alias and give a room any name: a room counts only when the wanted person is
 * the one other member it ever had.
 */
import type { Room } from "matrix-js-sdk";
import { getJoinRule, type MatrixClientService, MatrixKit } from "#entities/chat/matrix/index";
import { DEFAULT_MATRIX_HOST, matrixId, matrixIdLocalPart } from "#shared/lib/chatIdentifiers";
import { directRoomAliasHash } from "#shared/lib/directRoomAlias";
import { hexEncodeName } from "#shared/lib/hexName";

const MAX_VERSION = 100;
const PEER_LEVEL = 100;

/** Forbidden, or not there: no later attempt changes that. A lost network, say, tells nothing about the room. */
const isDead = (error: unknown) => [403, 404].includes((error as { httpStatus?: number } | null)?.httpStatus ?? 0);

interface Member {
  userId: string;
  membership?: string;
}

/** The peer as a member, when nobody else but the two ever was in the room. */
function onlyPeer(service: MatrixClientService, members: Member[], peerId: string): Member | undefined {
  const others = members.filter(({ userId }) => userId !== service.getUserId());
  return others.length === 1 && others[0].userId === peerId ? others[0] : undefined;
}

const isPresent = (member?: Member) => member?.membership === "join" || member?.membership === "invite";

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

const join = async (service: MatrixClientService, roomIdOrAlias: string): Promise<string | undefined> =>
  (await unlessDead(service.joinRoom(roomIdOrAlias)))?.roomId;

/** The id of the new room, or nothing when its alias is taken. */
async function create(service: MatrixClientService, aliasHash: string, peerId: string): Promise<string | undefined> {
  try {
    const { room_id: roomId } = await service.createRoom({
      room_alias_name: aliasHash,
      visibility: "private" as never, // an enum that only a run-time import of the library would give
      invite: [peerId],
      name: `#${aliasHash}`,
      initial_state: [{ type: "m.set.encrypted", state_key: "", content: { encrypted: true } }],
    });
    service
      .setPowerLevel(roomId, peerId, PEER_LEVEL)
      .catch((error) => console.warn("[useContacts] rank of peer:", error));
    return roomId;
  } catch (error) {
    if ((error as { errcode?: string } | null)?.errcode === "M_ROOM_IN_USE") return undefined;
    throw error;
  }
}

const stateOf = (service: MatrixClientService, roomId: string) => unlessDead(service.client!.roomState(roomId));

/** Whether a room that we are in is the one with the peer, who is invited again after having left it. */
async function isWithPeer(service: MatrixClientService, roomId: string, peerId: string): Promise<boolean> {
  const state = (await stateOf(service, roomId)) ?? [];
  const ofType = (type: string) => state.filter((event) => event.type === type);
  const members = ofType("m.room.member").map((event) => ({
    userId: event.state_key,
    membership: event.content.membership as string,
  }));
  const peer = onlyPeer(service, members, peerId);
  if (!peer || ofType("m.room.join_rules")[0]?.content.join_rule === "public") return false;
  if (!isPresent(peer)) await service.invite(roomId, peerId);
  return true;
}

/** The room behind the alias if it is the one with the peer, or a new one under that alias if it can be had. */
async function takeAlias(service: MatrixClientService, aliasHash: string, peerId: string): Promise<string | undefined> {
  const created = await create(service, aliasHash, peerId);
  if (created) return created;
  const alias = `#${aliasHash}:${DEFAULT_MATRIX_HOST}`;
  const known = await service.getRoomIdForAlias(alias);
  // Other people's conversations with us may have the same alias: they must not be left.
  const wasMember = !!known && !!(await stateOf(service, known));
  const roomId = wasMember ? known : await join(service, alias);
  if (!roomId) return (await service.deleteAlias(alias)) ? await create(service, aliasHash, peerId) : undefined;
  if (await isWithPeer(service, roomId, peerId)) return roomId;
  console.warn("[useContacts] alias leads to another room:", roomId);
  if (!wasMember) await service.leaveRoom(roomId).catch(() => {});
  return undefined;
}

async function findOrCreate(
  service: MatrixClientService,
  ownId: string,
  peerHexId: string,
  mayCreate: () => Promise<boolean>,
): Promise<string> {
  const peerId = matrixId(peerHexId);
  for (const room of knownRooms(service, peerId)) {
    if (room.getMyMembership() === "join") return room.roomId;
    const joined = await join(service, room.roomId);
    if (joined) return joined;
  }
  if (!(await mayCreate())) throw new Error("nobody has this address");
  for (let version = 1; version <= MAX_VERSION; version++) {
    const aliasHash = directRoomAliasHash(ownId, peerHexId, version > 1 ? version : undefined);
    const roomId = aliasHash && (await takeAlias(service, aliasHash, peerId));
    if (roomId) return roomId;
  }
  throw new Error("exhausted all alias versions");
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
