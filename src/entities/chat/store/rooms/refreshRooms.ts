/**
 * Keeps the room list in step with the Matrix client. Events mark rooms as changed; a moment later only those are read
 * again. All rooms are read at the first sync, after a reconnect and every 15 minutes.
 */
import { until } from "@vueuse/core";
import type { Room } from "matrix-js-sdk";
import { classifyOpenedRoomHealth, type RoomSyncInput } from "#entities/chat/db/index";
import type { MatrixKit } from "#entities/chat/matrix/index";
import { yieldToEventLoop } from "#shared/lib/async/eventLoop";
import { isListed, stateContent } from "../clientRoom";
import { syncClearedFromMatrix } from "../conversation/clearedHistory";
import { resumeInvitations } from "../members/groupInvitations";
import { handleKicked } from "../members/removedRooms";
import { fetchMissedOfUnignored, updateIgnoredUsers } from "../members/unignoredUsers";
import { syncAliasesFromMatrix } from "../people/contactAliases";
import { trackMembers, loadProfilesForRoomIds } from "../people/memberProfiles";
import { syncMutedRoomsFromMatrix } from "./pinnedAndMutedRooms";
import { checkOpenRoom } from "../conversation/loadHistory";
import { handleNewClient } from "../conversation/findGaps";
import { flushDeferredReceipts, tellEarlierReads } from "../reading/tellServer";
import { markRoomsReady, setSyncState } from "../readiness";
import { writePeers } from "./peerRecord";
import { roomFromSdk } from "./roomFromSdk";
import { preloadVisibleRooms } from "./roomPrefetch";
import { storeMissedMessages } from "./missedMessages";
import { roomOf } from "./roomMirror";
import { rebuildSortedRooms, showChangedRows } from "./sortedRooms";
import { removeLeftRooms, runStaleRoomCleanup } from "./staleRooms";
import type { ChatState } from "../state";
import { writeChangedRooms } from "./writeRooms";
import { countDiffering } from "../reading/countingTurns";

const DEBOUNCE_MS = 150;
const FULL_REFRESH_EVERY_MS = 15 * 60_000;
const ROOMS_PER_TURN = 50;
const FIRST_ROOMS = 15;

export const markRoomChanged = (state: ChatState, roomId: string): void => void state.rooms.changedRoomIds.add(roomId);

/** Asks for a refresh; many requests in a row give one. */
export function refreshRooms(state: ChatState, syncState?: string): void {
  if (syncState) {
    handleNewClient(state);
    setSyncState(state, syncState);
    state.rooms.isRefreshDue.value ||= syncState === "PREPARED";
  }
  state.timers.start("refresh rooms", DEBOUNCE_MS, () => {
    void refreshRoomsFromSdk(state);
    flushDeferredReceipts(state);
  });
}

/** Reads all rooms at once; resolves when the list is there. */
export async function refreshRoomsNow(state: ChatState): Promise<void> {
  state.timers.clear("refresh rooms");
  state.rooms.isRefreshDue.value = true;
  await refreshRoomsFromSdk(state);
}

export async function refreshRoomsFromSdk(state: ChatState): Promise<void> {
  const { service } = state;
  const matrixKit = state.matrixKit.value;
  // of the rooms that it still goes through at its start, a client knows only the first
  if (!service.isReady() || !service.isChatsReady() || !matrixKit) return;
  updateIgnoredUsers(state);
  if (state.rooms.fullRefreshRunning.value) return; // asks for another one at its end
  const changed = [...state.rooms.changedRoomIds];
  state.rooms.changedRoomIds.clear();
  const isFull =
    state.rooms.isRefreshDue.value ||
    !state.roomsInitialized.value ||
    Date.now() - state.rooms.lastFullRefreshAt.value > FULL_REFRESH_EVERY_MS;
  try {
    if (isFull) await refreshAllRooms(state, matrixKit);
    else await refreshChangedRooms(state, matrixKit, changed);
  } catch (error) {
    state.rooms.isRefreshDue.value ||= isFull;
    console.warn("[chat-store] room refresh failed:", error);
  }
}

async function refreshAllRooms(state: ChatState, matrixKit: MatrixKit): Promise<void> {
  state.rooms.lastFullRefreshAt.value = Date.now();
  state.rooms.isRefreshDue.value = false;
  state.rooms.fullRefreshRunning.value = true;
  void syncMutedRoomsFromMatrix(state);
  void syncAliasesFromMatrix(state);
  try {
    const rooms = listedRooms(state, await knownRooms(state));
    await syncClearedFromMatrix(state, rooms);
    const records = await recordsOf(state, matrixKit, rooms);
    if (state.initialSyncStatus.value !== "ready") state.rooms.awaitsLastMessages.value = true; // until they are stored
    const storing = writeChangedRooms(state, records);
    await rebuildSortedRooms(state); // the list does not wait for the database
    showRefreshed(state, rooms);
    takeMissedSoon(state, rooms);
    await storing;
    settleReading(state, rooms).catch((error: unknown) => console.warn("[chat-store] unread not compared:", error));
  } finally {
    state.rooms.fullRefreshRunning.value = false;
    loadProfilesForRoomIds(
      state,
      state.rooms.sortedRooms.value.slice(0, FIRST_ROOMS).map(({ id }) => id),
    );
    if (state.rooms.changedRoomIds.size || state.rooms.isRefreshDue.value) refreshRooms(state);
  }
}

/** What follows once the list shows these rooms. */
function showRefreshed(state: ChatState, rooms: Room[]): void {
  trackMembers(state, rooms);
  if (markRoomsReady(state)) scheduleFirstReadyWork(state);
  checkOpenRoom(state);
}

/** One time after the other: the next one finds what the last one has stored. */
function takeMissedSoon(state: ChatState, rooms: Room[]): void {
  state.rooms.missedStored.value = state.rooms.missedStored.value
    .then(() => storeMissedMessages(state, rooms))
    .catch((error: unknown) => {
      if (!state.closeSignal.aborted) console.warn("[chat-store] missed messages not stored:", error);
    })
    .finally(() => {
      if (state.rooms.awaitsLastMessages.value) showChangedRows(state); // without them, the rooms would seem empty for a moment
      state.rooms.awaitsLastMessages.value = false;
    });
}

/** What was read and what is unread, once the last messages are stored: with many rooms it keeps the database busy for long. */
async function settleReading(state: ChatState, rooms: Room[]): Promise<void> {
  await state.rooms.missedStored.value;
  for (let start = 0; start < rooms.length; start += ROOMS_PER_TURN) {
    if (start) await yieldToEventLoop();
    const some = rooms.slice(start, start + ROOMS_PER_TURN);
    tellEarlierReads(state, some);
    countDiffering(state, some);
  }
}

/** Until the server has answered, the client may remember a room that was left just before the page was closed. */
async function knownRooms({ service, chatDbKitRef }: ChatState): Promise<Room[]> {
  const rows = service.isUpToDate() ? [] : await chatDbKitRef.value?.db.rooms.toArray().catch(() => []);
  const gone = new Set(rows?.filter(({ isDeleted }) => isDeleted).map(({ id }) => id));
  return service.getRooms().filter(({ roomId }) => !gone.has(roomId));
}

/** The rooms to show. Those that the account left, perhaps on another device, go out of the list for good. */
function listedRooms(state: ChatState, rooms: Room[]): Room[] {
  const ownId = state.service.getUserId() ?? "";
  for (const room of rooms) {
    // `getMyMembership` says "leave" of a room that has not told of us yet
    const health = classifyOpenedRoomHealth(true, stateContent(room, "m.room.member", ownId)?.membership);
    if (health.action === "tombstone") handleKicked(state, room.roomId, health.reason);
  }
  return rooms.filter((room) => isListed(room) && !state.members.leavingRooms.has(room.roomId));
}

/** One room that cannot be read leaves the others untouched. */
async function recordsOf(state: ChatState, matrixKit: MatrixKit, rooms: Room[]): Promise<RoomSyncInput[]> {
  const records: RoomSyncInput[] = [];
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
  const known = roomIds.map((roomId) => state.service.getRoom(roomId)).filter((room) => room !== null);
  const rooms = listedRooms(state, known);
  const storing = writeChangedRooms(state, await recordsOf(state, matrixKit, rooms));
  writePeers(state, rooms);
  showRefreshed(state, rooms);
  tellEarlierReads(state, rooms);
  loadProfilesForRoomIds(
    state,
    roomIds.filter((roomId) => roomOf(state, roomId)),
  );
  await storing;
  countDiffering(state, rooms);
}

/** Repairs that make the first list look right, each when the start has calmed down a little more. */
function scheduleFirstReadyWork(state: ChatState): void {
  const { service, timers } = state;
  service
    .countPollsAsUnread()
    .catch((error: unknown) => console.warn("[chat-store] polls are not counted as unread:", error));
  removeLeftRooms(state).catch((error: unknown) => {
    if (!state.closeSignal.aborted) console.warn("[chat-store] rooms not compared with the server:", error);
  });
  // what the client has stored may be older than a block
  void until(state.syncState)
    .toBe("SYNCING")
    .then(() => fetchMissedOfUnignored(state));
  timers.repeat("released people", 30 * 60_000, () => void fetchMissedOfUnignored(state));
  timers.start("invitations", 0, () => void resumeInvitations(state));
  timers.start("preload visible rooms", 500, () => preloadVisibleRooms(state));
  timers.start("stale rooms", 30_000, () => {
    void runStaleRoomCleanup(state);
    timers.repeat("stale rooms", 30 * 60_000, () => void runStaleRoomCleanup(state));
  });
}
