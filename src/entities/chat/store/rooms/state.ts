import type { Room } from "matrix-js-sdk";
import { ref, shallowRef } from "vue";
import type { RoomSyncInput } from "#entities/chat/db/index";
import type { DisplayRoom, LocalRoom } from "#entities/chat/types";
import type { RoomFetchState } from "./roomPrefetch";

export const createRoomsState = () => ({
  /** The ordered list that the views show. */
  sortedRooms: shallowRef<DisplayRoom[]>([]),
  /** Rooms whose stored row changed since the list was last put in order. */
  unsortedRoomIds: new Set<string>(),
  /** Mirror of the joined and invited rows of the rooms table. See `roomMirror.ts`. */
  storedRoomMap: shallowRef(new Map<string, LocalRoom>()),
  storedRoomsReady: ref(false),
  /** What the client has told of rooms and is not stored yet, by id. */
  unstoredRooms: new Map<string, RoomSyncInput>(),
  pinnedRoomIds: shallowRef<ReadonlySet<string>>(new Set()),
  mutedRoomIds: shallowRef<ReadonlySet<string>>(new Set()),
  changedRoomIds: new Set<string>(),
  /** A client has started, or the connection was broken: all rooms are to be read again. */
  isRefreshDue: ref(true),
  lastFullRefreshAt: ref(0),
  fullRefreshRunning: ref(false),
  /** The rooms of a first list may lack their last messages for a moment. */
  awaitsLastMessages: ref(false),
  /** Resolves when what was missed before the last full refresh is stored. */
  missedStored: shallowRef(Promise.resolve()),
  /** Rooms whose last message there was no room for on the disk. */
  roomsWithUnstoredMessages: new Set<Room>(),
  roomFetchStates: shallowRef(new Map<string, RoomFetchState>()),
  /** Rooms waiting for their messages to be prefetched, and how many are being fetched. */
  fetchQueue: shallowRef<{ roomId: string; priority: "high" | "low" }[]>([]),
  fetchGeneration: ref(0),
  fetchesInFlight: ref(0),
});
