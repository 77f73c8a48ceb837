/**
 * Keeps the room list in step with the Matrix client. Events mark rooms as changed, and a moment later these are read from
 * the client. All rooms are read at the first sync, after a reconnect and every 15 minutes.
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
import { flushDeferredReceipts, sendMissingReceipts } from "../reading/sendReceipts";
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
import { recountDiffering } from "../reading/recountUnread";

const DEBOUNCE_MS = 150;
const FULL_REFRESH_INTERVAL_MS = 15 * 60_000;
const ROOMS_PER_SLICE = 50;
/** The rooms at the top of the list, whose members' profiles are loaded at once. */
const FIRST_ROOMS = 15;

export const markRoomChanged = (state: ChatState, roomId: string): void => void state.rooms.changedRoomIds.add(roomId);

/**
 * Refreshes the changed rooms soon. Calls in quick succession cause one refresh. `syncState` is given after a sync:
 * "PREPARED" causes a refresh of all rooms.
 */
export function refreshRooms(state: ChatState, syncState?: string): void {
  if (syncState) {
    handleNewClient(state);
    setSyncState(state, syncState);
    state.rooms.isFullRefreshDue.value ||= syncState === "PREPARED";
  }
  state.timers.start("refresh rooms", DEBOUNCE_MS, () => {
    void refreshRoomsFromSdk(state);
    flushDeferredReceipts(state);
  });
}

/** Refreshes all rooms, and resolves once the list shows them. */
export async function refreshRoomsNow(state: ChatState): Promise<void> {
  state.timers.clear("refresh rooms");
  state.rooms.isFullRefreshDue.value = true;
  await refreshRoomsFromSdk(state);
}

/** Reads the changed rooms from the client, or all rooms if a full refresh is due. */
export async function refreshRoomsFromSdk(state: ChatState): Promise<void> {
  const { service } = state;
  const matrixKit = state.matrixKit.value;
  // a client that is starting knows only the first rooms
  if (!service.isReady() || !service.isChatsReady() || !matrixKit) return;
  updateIgnoredUsers(state);
  if (state.rooms.fullRefreshRunning.value) return; // the running refresh starts another one at its end
  const changed = [...state.rooms.changedRoomIds];
  state.rooms.changedRoomIds.clear();
  const isFull =
    state.rooms.isFullRefreshDue.value ||
    !state.roomsInitialized.value ||
    Date.now() - state.rooms.lastFullRefreshAt.value > FULL_REFRESH_INTERVAL_MS;
  try {
    if (isFull) await refreshAllRooms(state, matrixKit);
    else await refreshChangedRooms(state, matrixKit, changed);
  } catch (error) {
    state.rooms.isFullRefreshDue.value ||= isFull;
    console.warn("[chat-store] room refresh failed:", error);
  }
}

async function refreshAllRooms(state: ChatState, matrixKit: MatrixKit): Promise<void> {
  state.rooms.lastFullRefreshAt.value = Date.now();
  state.rooms.isFullRefreshDue.value = false;
  state.rooms.fullRefreshRunning.value = true;
  void syncMutedRoomsFromMatrix(state);
  void syncAliasesFromMatrix(state);
  try {
    const rooms = dropLeftRooms(state, await knownRooms(state));
    await syncClearedFromMatrix(state, rooms);
    const records = await recordsOf(state, matrixKit, rooms);
    if (state.initialSyncStatus.value !== "ready") state.rooms.awaitsLastMessages.value = true; // until they are stored
    const storing = writeChangedRooms(state, records);
    await rebuildSortedRooms(state); // the list does not wait for the database
    onRoomsShown(state, rooms);
    queueMissedMessages(state, rooms);
    await storing;
    refreshReading(state, rooms).catch((error: unknown) => console.warn("[chat-store] unread not compared:", error));
  } finally {
    state.rooms.fullRefreshRunning.value = false;
    loadProfilesForRoomIds(
      state,
      state.rooms.sortedRooms.value.slice(0, FIRST_ROOMS).map(({ id }) => id),
    );
    if (state.rooms.changedRoomIds.size || state.rooms.isFullRefreshDue.value) refreshRooms(state);
  }
}

function onRoomsShown(state: ChatState, rooms: Room[]): void {
  trackMembers(state, rooms);
  if (markRoomsReady(state)) scheduleFirstReadyWork(state);
  checkOpenRoom(state);
}

/** Runs after earlier calls, since it looks at what they have stored. */
function queueMissedMessages(state: ChatState, rooms: Room[]): void {
  state.rooms.missedStored.value = state.rooms.missedStored.value
    .then(() => storeMissedMessages(state, rooms))
    .catch((error: unknown) => {
      if (!state.closeSignal.aborted) console.warn("[chat-store] missed messages not stored:", error);
    })
    .finally(() => {
      if (state.rooms.awaitsLastMessages.value) showChangedRows(state); // not debounced: rooms would seem empty until then
      state.rooms.awaitsLastMessages.value = false;
    });
}

/** Updates receipts and unread counts. Runs last, since many rooms keep the database busy for long. */
async function refreshReading(state: ChatState, rooms: Room[]): Promise<void> {
  await state.rooms.missedStored.value;
  for (let start = 0; start < rooms.length; start += ROOMS_PER_SLICE) {
    if (start) await yieldToEventLoop();
    const batch = rooms.slice(start, start + ROOMS_PER_SLICE);
    sendMissingReceipts(state, batch);
    recountDiffering(state, batch);
  }
}

/** The client's rooms. Before its first sync, they may include a room that was left just before the page was closed. */
async function knownRooms({ service, chatDbKitRef }: ChatState): Promise<Room[]> {
  const rows = service.isUpToDate() ? [] : await chatDbKitRef.value?.db.rooms.toArray().catch(() => []);
  const deleted = new Set(rows?.filter(({ isDeleted }) => isDeleted).map(({ id }) => id));
  return service.getRooms().filter(({ roomId }) => !deleted.has(roomId));
}

/** Removes the rooms that the account has left, perhaps on another device, and returns the others that the list shows. */
function dropLeftRooms(state: ChatState, rooms: Room[]): Room[] {
  const ownId = state.service.getUserId() ?? "";
  for (const room of rooms) {
    // `getMyMembership` also returns "leave" while the account's membership is not known yet
    const health = classifyOpenedRoomHealth(true, stateContent(room, "m.room.member", ownId)?.membership);
    if (health.action === "tombstone") handleKicked(state, room.roomId, health.reason);
  }
  return rooms.filter((room) => isListed(room) && !state.members.leavingRooms.has(room.roomId));
}

/** Leaves out rooms that can't be read. */
async function recordsOf(state: ChatState, matrixKit: MatrixKit, rooms: Room[]): Promise<RoomSyncInput[]> {
  const records: RoomSyncInput[] = [];
  for (const [index, room] of rooms.entries()) {
    if (index && index % ROOMS_PER_SLICE === 0) await yieldToEventLoop();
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
  const rooms = dropLeftRooms(state, known);
  const storing = writeChangedRooms(state, await recordsOf(state, matrixKit, rooms));
  writePeers(state, rooms);
  onRoomsShown(state, rooms);
  sendMissingReceipts(state, rooms);
  loadProfilesForRoomIds(
    state,
    roomIds.filter((roomId) => roomOf(state, roomId)),
  );
  await storing;
  recountDiffering(state, rooms);
}

/** Background work after the first room list, spread over the time after the start. */
function scheduleFirstReadyWork(state: ChatState): void {
  const { service, timers } = state;
  service
    .countPollsAsUnread()
    .catch((error: unknown) => console.warn("[chat-store] polls are not counted as unread:", error));
  removeLeftRooms(state).catch((error: unknown) => {
    if (!state.closeSignal.aborted) console.warn("[chat-store] rooms not compared with the server:", error);
  });
  // before the first sync, the client's stored list of ignored users may be outdated
  void until(state.syncState)
    .toBe("SYNCING")
    .then(() => fetchMissedOfUnignored(state));
  timers.repeat("unignored users", 30 * 60_000, () => void fetchMissedOfUnignored(state));
  timers.start("invitations", 0, () => void resumeInvitations(state));
  timers.start("preload visible rooms", 500, () => preloadVisibleRooms(state));
  timers.start("stale rooms", 30_000, () => {
    void runStaleRoomCleanup(state);
    timers.repeat("stale rooms", 30 * 60_000, () => void runStaleRoomCleanup(state));
  });
}
