/** Loads the messages of the rooms that the user is likely to open next. */
import { triggerRef } from "vue";
import { fetchRecentMessages } from "../conversation/loadHistory";
import { roomOf } from "./roomMirror";
import type { ChatState } from "../state";

export interface RoomFetchState {
  status: "idle" | "loading" | "success" | "error";
  retryCount: number;
  lastAttemptAt: number;
  error?: string;
}

const MAX_FETCHES = 5;
const MAX_RETRIES = 3;
const IDLE: RoomFetchState = { status: "idle", retryCount: 0, lastAttemptAt: 0 };

const fetchStateOf = (state: ChatState, roomId: string) => state.rooms.roomFetchStates.value.get(roomId) ?? IDLE;

function setFetchState(state: ChatState, roomId: string, changes: Partial<RoomFetchState>): void {
  state.rooms.roomFetchStates.value.set(roomId, { ...fetchStateOf(state, roomId), error: undefined, ...changes });
  triggerRef(state.rooms.roomFetchStates);
}

function mayFetch(state: ChatState, roomId: string): boolean {
  const room = roomOf(state, roomId);
  if (!room || room.membership === "invite" || roomId === state.activeRoomId.value) return false;
  const { status, retryCount, lastAttemptAt } = fetchStateOf(state, roomId);
  if (status === "success" || status === "loading") return false;
  const retryDelay = Math.min(1000 * 2 ** (retryCount - 1), 10_000);
  return status !== "error" || (retryCount < MAX_RETRIES && Date.now() - lastAttemptAt >= retryDelay);
}

/** A newer `generation` discards the queue of older ones, since the user has scrolled on. */
export function ensureRoomsLoaded(
  state: ChatState,
  roomIds: string[],
  priority: "high" | "low" = "high",
  generation?: number,
): void {
  if (generation !== undefined && generation > state.rooms.fetchGeneration.value) startGeneration(state, generation);
  const queue = state.rooms.fetchQueue.value;
  const enqueue = (roomId: string) => {
    const firstLow = priority === "high" ? queue.findIndex((entry) => entry.priority === "low") : -1;
    queue.splice(firstLow < 0 ? queue.length : firstLow, 0, { roomId, priority });
  };
  for (const roomId of roomIds) {
    const queued = queue.findIndex((entry) => entry.roomId === roomId);
    if (queued >= 0) {
      if (priority !== "high" || queue[queued].priority === "high") continue;
      queue.splice(queued, 1);
      enqueue(roomId);
    } else if (mayFetch(state, roomId)) {
      setFetchState(state, roomId, { status: "loading", lastAttemptAt: Date.now() });
      enqueue(roomId);
    }
  }
  pumpFetchQueue(state);
}

function startGeneration(state: ChatState, generation: number): void {
  state.rooms.fetchGeneration.value = generation;
  state.rooms.fetchQueue.value = [];
  for (const [roomId, { status }] of state.rooms.roomFetchStates.value)
    if (status === "loading") setFetchState(state, roomId, { status: "idle" });
}

function pumpFetchQueue(state: ChatState): void {
  while (state.rooms.fetchesInFlight.value < MAX_FETCHES) {
    const next = state.rooms.fetchQueue.value.shift();
    if (!next) return;
    state.rooms.fetchesInFlight.value++;
    void fetchRoom(state, next.roomId).finally(() => {
      state.rooms.fetchesInFlight.value = Math.max(0, state.rooms.fetchesInFlight.value - 1);
      pumpFetchQueue(state);
    });
  }
}

async function fetchRoom(state: ChatState, roomId: string): Promise<void> {
  const generation = state.rooms.fetchGeneration.value;
  const isCurrent = () => generation === state.rooms.fetchGeneration.value;
  try {
    if (roomOf(state, roomId)?.lastMessageDecryptionStatus === "pending")
      state.chatDbKitRef.value?.retryRoomDecryption(roomId);
    await fetchRecentMessages(state, roomId);
    if (isCurrent()) setFetchState(state, roomId, { status: "success" });
  } catch (error) {
    if (!isCurrent()) return;
    const retryCount = fetchStateOf(state, roomId).retryCount + 1;
    console.warn(`[viewport-fetch] Room ${roomId} failed (attempt ${retryCount}):`, error);
    setFetchState(state, roomId, { status: "error", retryCount, lastAttemptAt: Date.now(), error: String(error) });
  }
}

export function retryRoomFetch(state: ChatState, roomId: string): void {
  setFetchState(state, roomId, IDLE);
  ensureRoomsLoaded(state, [roomId]);
}

/** Loads only the rooms above and below the open one: the room list requests those in view. */
export function preloadVisibleRooms(state: ChatState): void {
  const rooms = state.rooms.sortedRooms.value;
  const open = rooms.findIndex(({ id }) => id === state.activeRoomId.value);
  const neighbours = open < 0 ? [] : [rooms[open - 1], rooms[open + 1]];
  ensureRoomsLoaded(
    state,
    neighbours.filter((room) => room !== undefined).map(({ id }) => id),
  );
}
