/**
 * Keeps the room list in step with the Matrix client. Events mark rooms as changed; a moment later only those are read
 * again. All rooms are read at the first sync, after a reconnect and every 15 minutes.
 */
import type { Room } from "matrix-js-sdk";
import { classifyOpenedRoomHealth } from "#entities/chat/db/index";
import type { MatrixKit } from "#entities/chat/matrix/index";
import type { DisplayRoom } from "#entities/chat/types";
import { yieldToEventLoop } from "#shared/lib/eventLoop";
import { isListed, stateContent } from "../clientRoom";
import { syncClearedFromMatrix } from "../conversation/clearedHistory";
import { decryptRoomPreviews, retryEncryptedPreviews } from "./encryptedPreviews";
import { resumeInvitations } from "../members/groupInvitations";
import { handleKicked } from "../members/leavingRooms";
import { syncAliasesFromMatrix } from "../people/contactAliases";
import { collectMemberNames, loadProfilesForRoomIds } from "../people/memberNames";
import { syncMutedRoomsFromMatrix } from "./pinnedAndMutedRooms";
import { waitForPreviews } from "./previewWait";
import { completeOpenRoom } from "../conversation/loadHistory";
import { noteClientStart } from "../conversation/findHoles";
import { flushDeferredReceipts, tellEarlierReads } from "../reading/readMarkers";
import { markRoomsReady } from "../readiness";
import { roomFromSdk } from "./roomFromSdk";
import { preloadVisibleRooms } from "./roomPrefetch";
import { dropRooms, putRooms, replaceRooms, roomOf } from "./roomIndex";
import { showChangedRowsNow } from "./sortedRooms";
import { runStaleRoomCleanup } from "./staleRooms";
import type { ChatState } from "../state";
import { fixRoomTimestamps, writeChangedRooms, writeMissedPreviews } from "./writeRooms";
import { countDiffering } from "./unreadCounts";

const DEBOUNCE_MS = 150;
const FULL_REFRESH_EVERY_MS = 15 * 60_000;
const ROOMS_PER_TURN = 50;
const FIRST_ROOMS = 15;
/** A room just made here may not have reached the client yet. */
const NEW_ROOM_MS = 30_000;

export const markRoomChanged = (state: ChatState, roomId: string): void => void state.changedRoomIds.add(roomId);

/** Asks for a refresh; many requests in a row give one. */
export function refreshRooms(state: ChatState, syncState?: string): void {
  if (syncState) {
    noteClientStart(state);
    state.syncState.value = syncState;
    state.lastRecordedSyncState.value = syncState;
  }
  state.timers.start("refresh rooms", DEBOUNCE_MS, () => {
    void refreshRoomsFromSdk(state);
    flushDeferredReceipts(state);
  });
}

/** Reads all rooms at once; resolves when the list is there. */
export async function refreshRoomsNow(state: ChatState): Promise<void> {
  state.timers.clear("refresh rooms");
  state.lastRecordedSyncState.value = "PREPARED";
  await refreshRoomsFromSdk(state);
}

export async function refreshRoomsFromSdk(state: ChatState): Promise<void> {
  const { service } = state;
  const matrixKit = state.matrixKit.value;
  if (!service.isReady() || !matrixKit) return;
  takeIgnoredUsers(state);
  if (state.fullRefreshRunning.value) return; // asks for another one at its end
  const changed = [...state.changedRoomIds];
  state.changedRoomIds.clear();
  const isFull =
    state.lastRecordedSyncState.value === "PREPARED" ||
    !state.roomsInitialized.value ||
    Date.now() - state.lastFullRefreshAt.value > FULL_REFRESH_EVERY_MS;
  try {
    if (isFull) await refreshAllRooms(state, matrixKit);
    else await refreshChangedRooms(state, matrixKit, changed);
  } catch (error) {
    console.warn("[chat-store] room refresh failed:", error);
  }
}

function takeIgnoredUsers(state: ChatState): void {
  const ignored = state.service.getIgnoredMatrixUserIds();
  const known = state.ignoredUserIds.value;
  if (ignored.length !== known.size || ignored.some((userId) => !known.has(userId)))
    state.ignoredUserIds.value = new Set(ignored);
}

async function refreshAllRooms(state: ChatState, matrixKit: MatrixKit): Promise<void> {
  state.lastFullRefreshAt.value = Date.now();
  state.fullRefreshRunning.value = true; // the sorted list stands still until the end
  state.previewDecryptAttempts.clear();
  void syncMutedRoomsFromMatrix(state);
  void syncAliasesFromMatrix(state);
  try {
    const rooms = listedRooms(state, state.service.getRooms());
    await syncClearedFromMatrix(state, rooms);
    const records = await recordsOf(state, matrixKit, rooms);
    const listed = new Set(records.map(({ id }) => id));
    const kept = [...state.roomIndex.value.values()].filter(
      ({ id, updatedAt }) =>
        !listed.has(id) && (id === state.activeRoomId.value || updatedAt > Date.now() - NEW_ROOM_MS),
    );
    replaceRooms(state, [...records, ...kept]);
    collectMemberNames(state, rooms);
    if (markRoomsReady(state)) scheduleFirstReadyWork(state);
    completeOpenRoom(state);
    tellEarlierReads(state, rooms);
    await writeMissedPreviews(state, records);
    await writeChangedRooms(state, records);
    countDiffering(state, rooms);
    void decryptRoomPreviews(state, rooms);
  } finally {
    state.fullRefreshRunning.value = false;
    showChangedRowsNow(state);
    loadProfilesForRoomIds(
      state,
      state.sortedRooms.value.slice(0, FIRST_ROOMS).map(({ id }) => id),
    );
    if (state.changedRoomIds.size) refreshRooms(state);
  }
}

/** The rooms to show. Those that the account left, perhaps on another device, go out of the list for good. */
function listedRooms(state: ChatState, rooms: Room[]): Room[] {
  const ownId = state.service.getUserId() ?? "";
  for (const room of rooms) {
    // `getMyMembership` says "leave" of a room that has not told of us yet
    const health = classifyOpenedRoomHealth(true, stateContent(room, "m.room.member", ownId)?.membership);
    if (health.action === "tombstone") handleKicked(state, room.roomId, health.reason);
  }
  return rooms.filter((room) => isListed(room) && !state.leavingRoomIds.has(room.roomId));
}

/** One room that cannot be read leaves the others untouched. */
async function recordsOf(state: ChatState, matrixKit: MatrixKit, rooms: Room[]): Promise<DisplayRoom[]> {
  const records: DisplayRoom[] = [];
  for (const [index, room] of rooms.entries()) {
    if (index && index % ROOMS_PER_TURN === 0) await yieldToEventLoop();
    try {
      records.push(roomFromSdk(state, matrixKit, room));
    } catch (error) {
      console.warn("[chat-store] room could not be read:", room.roomId, error);
    }
  }
  return records;
}

async function refreshChangedRooms(state: ChatState, matrixKit: MatrixKit, roomIds: string[]): Promise<void> {
  const { service } = state;
  const known = roomIds.map((roomId) => service.getRoom(roomId)).filter((room) => room !== null);
  const rooms = listedRooms(state, known);
  dropRooms(
    state,
    roomIds.filter((roomId) => !service.getRoom(roomId)),
  );
  const records = await recordsOf(state, matrixKit, rooms);
  putRooms(state, records);
  if (markRoomsReady(state)) scheduleFirstReadyWork(state);
  completeOpenRoom(state);
  tellEarlierReads(state, rooms);
  collectMemberNames(state, rooms);
  loadProfilesForRoomIds(
    state,
    roomIds.filter((roomId) => roomOf(state, roomId)),
  );
  void decryptRoomPreviews(state, rooms);
  await writeChangedRooms(state, records);
  countDiffering(state, rooms);
}

/** Repairs that make the first list look right, each when the start has calmed down a little more. */
function scheduleFirstReadyWork(state: ChatState): void {
  const { service, timers } = state;
  service
    .countPollsAsUnread()
    .catch((error: unknown) => console.warn("[chat-store] polls are not counted as unread:", error));
  timers.start("invitations", 0, () => void resumeInvitations(state));
  timers.start("preload visible rooms", 500, () => preloadVisibleRooms(state));
  timers.start("wait for previews", 1500, () => waitForPreviews(state));
  timers.start("room timestamps", 4000, () => void fixRoomTimestamps(state));
  for (const delay of [10_000, 30_000, 90_000])
    timers.start(`encrypted previews ${delay}`, delay, () => retryEncryptedPreviews(state));
  timers.start("stale rooms", 30_000, () => {
    void runStaleRoomCleanup(state);
    timers.repeat("stale rooms", 30 * 60_000, () => void runStaleRoomCleanup(state));
  });
}
