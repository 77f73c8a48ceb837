/**
 * All that the store "chat" holds for its account. What a folder looks after stands under the folder's name, and is made in its own
 * `state.ts`; the rest is common. The store's modules take it as their first argument; nothing else holds chat state.
 *
 * Lists and maps are shallow: replace them, or change them in place and call `triggerRef`. Maps that are not refs are
 * never shown.
 */
import type { MatrixClient, Room } from "matrix-js-sdk";
import { ref, shallowRef } from "vue";
import type { UserStore } from "#entities/platform/profiles/index";
import type { Hcrypto } from "#entities/chat/crypto/index";
import type { RoomSyncInput } from "#entities/chat/db/index";
import type { ChatDbKit } from "#entities/chat/kit/index";
import type { MatrixClientService, MatrixKit } from "#entities/chat/matrix/index";
import type { DisplayMessage, DisplayRoom, LocalRoom } from "#entities/chat/types";
import type { Forwarding } from "./conversation/forwarding";
import type { PinChange } from "./conversation/pinnedMessages";
import { createMembersState } from "./members/state";
import { createPeopleState } from "./people/state";
import { createReadingState } from "./reading/state";
import { Timers } from "#shared/lib/timers";

/** Progress of the first room list; "degraded" means that the start goes on without it. */
export type InitialSyncStatus = "loading" | "ready" | "degraded";

export interface RoomFetchState {
  status: "idle" | "loading" | "success" | "error";
  retryCount: number;
  lastAttemptAt: number;
  error?: string;
}

/** What the chat needs of the store "user". */
export type Profiles = Pick<UserStore, "getUser" | "hasNone" | "enqueueProfiles">;

const accountState = () => ({
  accountAddress: ref(""),
  chatDbKitRef: shallowRef<ChatDbKit | null>(null),
  matrixKit: shallowRef<MatrixKit | null>(null),
  hcrypto: shallowRef<Hcrypto | null>(null),
  pinnedRoomIds: shallowRef<ReadonlySet<string>>(new Set()),
  mutedRoomIds: shallowRef<ReadonlySet<string>>(new Set()),
  /** Timers of this account's work; all end when the account is left. */
  timers: new Timers(),
  /** Aborted when the account is left: for what lasts as long as it. */
  ending: new AbortController(),
});

const readinessState = () => ({
  syncState: ref<string | null>(null),
  initialSyncStatus: ref<InitialSyncStatus>("loading"),
  /** A first room list was built, or the start was declared degraded. */
  roomsInitialized: ref(false),
  emptyListConfirmed: ref(false),
  /** The rooms of a first list may lack their last messages for a moment. */
  awaitsLastMessages: ref(false),
});

const roomListState = () => ({
  /** The ordered list that the views show. */
  sortedRooms: shallowRef<DisplayRoom[]>([]),
  /** Mirror of the joined and invited rows of the rooms table. See `roomMirror.ts`. */
  storedRoomMap: shallowRef(new Map<string, LocalRoom>()),
  storedRoomsReady: ref(false),
  roomFetchStates: shallowRef(new Map<string, RoomFetchState>()),
});

const roomRefreshState = () => ({
  changedRoomIds: new Set<string>(),
  /** What the client has told of rooms and is not stored yet, by id. */
  unstoredRooms: new Map<string, RoomSyncInput>(),
  /** A client has started, or the connection was broken: all rooms are to be read again. */
  isRefreshDue: ref(true),
  lastFullRefreshAt: ref(0),
  fullRefreshRunning: ref(false),
  /** Resolves when what was missed before the last full refresh is stored. */
  missedTaken: shallowRef(Promise.resolve()),
  /** Rooms whose last message there was no room for on the disk. */
  unstoredLast: new Set<Room>(),
  /** Rooms whose stored row changed since the list was last put in order. */
  unsortedRoomIds: new Set<string>(),
  /** Rooms waiting for their messages to be prefetched, and how many are being fetched. */
  fetchQueue: shallowRef<{ roomId: string; priority: "high" | "low" }[]>([]),
  fetchGeneration: ref(0),
  fetchesInFlight: ref(0),
});

const conversationState = () => ({
  activeRoomId: ref<string | null>(null),
  /** How often the user has asked for a conversation so far. */
  wishes: ref(0),
  /** What somebody has chosen among search results: its room opens there. */
  wantedMessage: shallowRef<{ roomId: string; id: string } | null>(null),
  replyingTo: shallowRef<DisplayMessage | null>(null),
  editingMessage: shallowRef<DisplayMessage | null>(null),
  selectionMode: ref(false),
  selectedMessages: shallowRef<ReadonlyMap<string, DisplayMessage>>(new Map()),
  /** What the user forwards: while the room is being chosen, and then, by room id, until it is sent. */
  forwardingSomewhere: shallowRef<Forwarding | null>(null),
  forwards: shallowRef<ReadonlyMap<string, Forwarding>>(new Map()),
  pinnedMessages: shallowRef<DisplayMessage[]>([]),
  pinnedMessageIndex: ref(0),
  pinChanges: new Set<PinChange>(),
  /** How often they were read: what an earlier reading finds late isn't shown. */
  pinReadings: ref(0),
  preOpenUnread: shallowRef<{ roomId: string; count: number } | null>(null),
  /** Counts decryptions of live events, which let the page breathe every few turns. */
  decryptionTurns: ref(0),
});

const historyState = () => ({
  /** Another one as soon as something arrives in the open room that was missed; resolves when it is stored. */
  missedNews: shallowRef<Promise<unknown>>(Promise.resolve()),
  /** Some of them are still being stored. */
  takesMissedNews: ref(false),
  /** The last work of each name. See `historyTurns.ts`. */
  historyTurns: new Map<string, Promise<unknown>>(),
  /** The client's rooms whose events were compared with the stored history, or are being. */
  comparedRooms: new WeakMap<Room, Promise<void>>(),
  /** Room id to the time since when the server answers, but gives none of its history. */
  historyRefusedSince: new Map<string, number>(),
  /** The client in use. */
  startedClient: shallowRef<MatrixClient | null>(null),
});

/** `service` is the account's own way to the home server. */
export const createChatState = (profiles: Profiles, service: MatrixClientService) => ({
  /** The store "user". */
  profiles,
  service,
  ...accountState(),
  ...readinessState(),
  ...roomListState(),
  ...roomRefreshState(),
  ...conversationState(),
  ...historyState(),
  members: createMembersState(),
  people: createPeopleState(),
  reading: createReadingState(),
});

export type ChatState = ReturnType<typeof createChatState>;
