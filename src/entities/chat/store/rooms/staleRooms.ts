/** Takes rooms out of the database that the account left, that the server no longer has, or that fell silent as streams. */
import type { Room } from "matrix-js-sdk";
import type { ChatDbKit } from "#entities/chat/kit/index";
import { ACTIVE_ROOM_SAFETY_MS, ORPHAN_SYNC_SAFETY_MS } from "#entities/chat/db/index";
import type { LocalRoom } from "#entities/chat/types";
import { retryWhileUnavailable } from "#entities/chat/matrix/index";
import { readHistoryVisibility } from "../clientRoom";
import { forgetRoom, handleKicked } from "../members/removedRooms";
import type { ChatState } from "../state";
import { isStream } from "./sortedRooms";

const IDLE_STREAM_MS = 3 * 24 * 3_600_000;

/** What the clean-up needs; given by `runStaleRoomCleanup`. */
export interface CleanupDependencies {
  getAllRooms(): Promise<LocalRoom[]>;
  isRoomInSdk(roomId: string): boolean;
  getRoomHistoryVisibility(roomId: string): string | null;
  leaveForgetStreamRoom?(roomId: string): Promise<void>;
  deleteRooms(roomIds: string[]): Promise<void>;
}

async function isStale(row: LocalRoom, client: CleanupDependencies): Promise<boolean> {
  const now = Date.now();
  if (row.membership === "leave") return now - (row.lastMessageTimestamp ?? 0) >= ACTIVE_ROOM_SAFETY_MS;
  if (!client.isRoomInSdk(row.id)) return !!row.syncedAt && now - row.syncedAt >= ORPHAN_SYNC_SAFETY_MS;
  if (!isStream(row, client.getRoomHistoryVisibility(row.id))) return false;
  if (now - (row.lastMessageTimestamp || row.updatedAt || 0) <= IDLE_STREAM_MS) return false;
  try {
    await client.leaveForgetStreamRoom?.(row.id);
    return true;
  } catch {
    return false;
  }
}

/** Gives the number of rooms removed. */
export async function cleanupStaleRooms(dependencies: CleanupDependencies): Promise<number> {
  const stale: string[] = [];
  for (const row of await dependencies.getAllRooms()) if (await isStale(row, dependencies)) stale.push(row.id);
  if (stale.length) {
    await dependencies.deleteRooms(stale);
    console.info(`[room-cleanup] Removed ${stale.length} stale rooms`);
  }
  return stale.length;
}

export async function runStaleRoomCleanup(state: ChatState): Promise<void> {
  const kit = state.chatDbKitRef.value;
  if (!kit || state.service.getSyncState() !== "SYNCING") return;
  await cleanupStaleRooms(dependenciesOf(state, kit)).catch((error: unknown) =>
    console.warn("[room-cleanup] failed:", error),
  );
  await noticeDeletedRooms(state).catch((error: unknown) => console.warn("[room-cleanup] not compared:", error));
}

/** Of a room that its administrator has deleted, a server may tell nothing, but when it is asked for everything. */
async function noticeDeletedRooms({ service, members }: ChatState): Promise<void> {
  const isIn = ({ roomId }: Room) =>
    service.getRoom(roomId)?.getMyMembership() === "join" && !members.leavingRooms.has(roomId);
  const known = service.getRooms().filter(isIn);
  const { joined_rooms: joined } = await service.client!.getJoinedRooms();
  if (known.some((room) => isIn(room) && !joined.includes(room.roomId))) service.requestFullSync();
}

/** Rooms of which the server told nothing when it was last asked for everything, although the account is in them. */
const UNTOLD = "untold rooms";

/**
 * At a start. The server tells but once that a room was left. Where that could not be stored, as on a full disk, the client no
 * longer knows the room, and its row would stay. Or it has told so of a room in which the account still is.
 */
export async function removeLeftRooms(state: ChatState): Promise<void> {
  const { service, members } = state;
  const kit = state.chatDbKitRef.value;
  if (!kit) return;
  const rows = await kit.db.rooms.toArray();
  const unknown = rows.filter(({ id, membership }) => membership === "join" && !service.getRoom(id));
  const deleted = rows.filter(({ deletedUpTo = 0, clearedAtTs = 0 }) => deletedUpTo > clearedAtTs);
  const { joined_rooms: joined } = await retryWhileUnavailable(
    () => service.client!.getJoinedRooms(),
    state.closeSignal,
  );
  state.closeSignal.throwIfAborted();
  const isKnown = (id: string) => members.leavingRooms.has(id) || service.getRoom(id)?.getMyMembership() === "join";
  const untold = joined.filter((id) => !isKnown(id));
  const asked = (await kit.db.syncState.get(UNTOLD))?.value as string[] | undefined;
  if (untold.some((id) => !asked?.includes(id))) service.requestFullSync();
  if (untold.length || asked?.length) await kit.db.syncState.put({ key: UNTOLD, value: untold });
  for (const { id, deletedUpTo } of deleted) if (!joined.includes(id)) forgetRoom(state, id, deletedUpTo);
  for (const { id } of unknown) if (!joined.includes(id) && !service.getRoom(id)) handleKicked(state, id, "left");
}

function dependenciesOf({ service }: ChatState, kit: ChatDbKit): CleanupDependencies {
  return {
    getAllRooms: () => kit.rooms.getAllRooms(),
    isRoomInSdk: (roomId) => !!service.getRoom(roomId),
    getRoomHistoryVisibility: (roomId) => {
      const room = service.getRoom(roomId);
      return room && readHistoryVisibility(room);
    },
    leaveForgetStreamRoom: async (roomId) => {
      try {
        await service.leaveRoom(roomId);
        await service.forgetRoom(roomId);
      } catch (error) {
        console.warn("[chat-store] leaveForgetStreamRoom failed:", error);
        throw error;
      }
    },
    deleteRooms: (roomIds) => kit.rooms.bulkTombstoneRooms(roomIds, "removed"),
  };
}
