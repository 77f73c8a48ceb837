/** Deletes stale rooms from the database: left long ago, no longer on the server, or streams without recent messages. */
import type { Room } from "matrix-js-sdk";
import type { ChatDbKit } from "#entities/chat/kit/index";
import { ACTIVE_ROOM_SAFETY_MS, ORPHAN_SYNC_SAFETY_MS } from "#entities/chat/db/index";
import type { LocalRoom } from "#entities/chat/types";
import { retryWhileUnavailable } from "#entities/chat/matrix/index";
import { readHistoryVisibility } from "../clientRoom";
import { forgetRoom, handleKicked } from "../members/removedRooms";
import type { ChatState } from "../state";
import { isStream } from "./sortedRooms";

const MAX_IDLE_STREAM_MS = 3 * 24 * 3_600_000;

export interface CleanupDependencies {
  getAllRooms(): Promise<LocalRoom[]>;
  isRoomInSdk(roomId: string): boolean;
  getRoomHistoryVisibility(roomId: string): string | null;
  leaveForgetStreamRoom(roomId: string): Promise<void>;
  deleteRooms(roomIds: string[]): Promise<void>;
}

async function isStale(row: LocalRoom, dependencies: CleanupDependencies): Promise<boolean> {
  const now = Date.now();
  if (row.membership === "leave") return now - (row.lastMessageTimestamp ?? 0) >= ACTIVE_ROOM_SAFETY_MS;
  if (!dependencies.isRoomInSdk(row.id)) return !!row.syncedAt && now - row.syncedAt >= ORPHAN_SYNC_SAFETY_MS;
  if (!isStream(row, dependencies.getRoomHistoryVisibility(row.id))) return false;
  if (now - (row.lastMessageTimestamp || row.updatedAt || 0) <= MAX_IDLE_STREAM_MS) return false;
  try {
    await dependencies.leaveForgetStreamRoom(row.id);
    return true;
  } catch {
    return false;
  }
}

/** Resolves to the number of deleted rooms. */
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
  await findDeletedRooms(state).catch((error: unknown) => console.warn("[room-cleanup] not compared:", error));
}

/** When the server's administrator has deleted a room, a server may report it in a full sync only. */
async function findDeletedRooms({ service, members }: ChatState): Promise<void> {
  const isIn = ({ roomId }: Room) =>
    service.getRoom(roomId)?.getMyMembership() === "join" && !members.leavingRooms.has(roomId);
  const known = service.getRooms().filter(isIn);
  const { joined_rooms: joined } = await service.client!.getJoinedRooms();
  if (known.some((room) => isIn(room) && !joined.includes(room.roomId))) service.requestFullSync();
}

/** The key of a list of rooms that the last full sync did not return, although the account is in them. */
const UNSYNCED_ROOMS = "untold rooms";

/** Requests a full sync if the client lacks joined rooms, unless the last one did not return them either. */
async function requestMissingRooms({ service, members }: ChatState, kit: ChatDbKit, joined: string[]): Promise<void> {
  const isKnown = (id: string) => members.leavingRooms.has(id) || service.getRoom(id)?.getMyMembership() === "join";
  const missing = joined.filter((id) => !isKnown(id));
  const missingBefore = (await kit.db.syncState.get(UNSYNCED_ROOMS))?.value as string[] | undefined;
  if (missing.some((id) => !missingBefore?.includes(id))) service.requestFullSync();
  if (missing.length || missingBefore?.length) await kit.db.syncState.put({ key: UNSYNCED_ROOMS, value: missing });
}

/**
 * Compares the stored rooms with the server's list at a start. The server reports only once that a room was left: if that
 * could not be stored, as on a full disk, the client no longer knows the room, but its row would stay. The client may also
 * lack a room that the account is still in, since the server has wrongly reported it as left.
 */
export async function removeLeftRooms(state: ChatState): Promise<void> {
  const { service } = state;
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
  await requestMissingRooms(state, kit, joined);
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
