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
  /** The client's changes to rooms that are not in the database yet, by room id. */
  unstoredRooms: new Map<string, RoomSyncInput>(),
  pinnedRoomIds: shallowRef<ReadonlySet<string>>(new Set()),
  mutedRoomIds: shallowRef<ReadonlySet<string>>(new Set()),
  /** Rooms that have to be read from the Matrix client again, since an event has changed them. */
  changedRoomIds: new Set<string>(),
  /** All rooms have to be read again, since a client has started or the connection was broken. */
  isFullRefreshDue: ref(true),
  lastFullRefreshAt: ref(0),
  fullRefreshRunning: ref(false),
  /** The first list is shown before the rooms' last messages are stored. */
  awaitsLastMessages: ref(false),
  /** Resolves once the messages missed before the last full refresh are stored. See `missedMessages.ts`. */
  missedStored: shallowRef(Promise.resolve()),
  /** Rooms whose last message could not be stored, since the disk was full. */
  roomsWithUnstoredMessages: new Set<Room>(),
  roomFetchStates: shallowRef(new Map<string, RoomFetchState>()),
  /** Rooms waiting for their messages to be prefetched. */
  fetchQueue: shallowRef<{ roomId: string; priority: "high" | "low" }[]>([]),
  /** Raised when the user has scrolled on, which discards the queue. */
  fetchGeneration: ref(0),
  fetchesInFlight: ref(0),
});
