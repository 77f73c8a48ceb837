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
import type { ChatDbKit } from "#entities/chat/kit/index";
import type { MatrixClientService, MatrixKit } from "#entities/chat/matrix/index";
import type { DisplayMessage } from "#entities/chat/types";
import type { Forwarding } from "./conversation/forwarding";
import type { PinChange } from "./conversation/pinnedMessages";
import { createMembersState } from "./members/state";
import { createPeopleState } from "./people/state";
import { createReadingState } from "./reading/state";
import { createRoomsState } from "./rooms/state";
import { Timers } from "#shared/lib/timers";

/** Progress of the first room list; "degraded" means that the start goes on without it. */
export type InitialSyncStatus = "loading" | "ready" | "degraded";

/** What the chat needs of the store "user". */
export type Profiles = Pick<UserStore, "getUser" | "hasNone" | "enqueueProfiles">;

const accountState = () => ({
  accountAddress: ref(""),
  chatDbKitRef: shallowRef<ChatDbKit | null>(null),
  matrixKit: shallowRef<MatrixKit | null>(null),
  hcrypto: shallowRef<Hcrypto | null>(null),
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
  ...conversationState(),
  ...historyState(),
  members: createMembersState(),
  people: createPeopleState(),
  reading: createReadingState(),
  rooms: createRoomsState(),
});

export type ChatState = ReturnType<typeof createChatState>;
