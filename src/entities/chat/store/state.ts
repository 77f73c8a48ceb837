/**
 * The whole state of the store "chat", which its functions take as their first argument. Each folder has a part of its own, made in
 * its `state.ts`. Other folders may read that part, but call a function of the folder to change it.
 *
 * Lists and maps are shallow refs: replace them, or change them in place and call `triggerRef`. Maps that are not refs are never
 * shown on the screen.
 */
import { ref, shallowRef } from "vue";
import type { UserStore } from "#entities/platform/profiles/index";
import type { Hcrypto } from "#entities/chat/crypto/index";
import type { ChatDbKit } from "#entities/chat/kit/index";
import type { MatrixClientService, MatrixKit } from "#entities/chat/matrix/index";
import { createConversationState } from "./conversation/state";
import { createEventsState } from "./events/state";
import { createMembersState } from "./members/state";
import { createPeopleState } from "./people/state";
import { createReadingState } from "./reading/state";
import { createRoomsState } from "./rooms/state";
import { Timers } from "#shared/lib/async/timers";

/** The part of the store "user" that the chat needs. */
export type Profiles = Pick<UserStore, "getUser" | "hasNoProfile" | "enqueueProfiles">;

export const createChatState = (
  profiles: Profiles,
  /** The account's own connection to the home server. */
  service: MatrixClientService,
  /** Aborted when the user leaves the account. */
  closeSignal = new AbortController().signal,
) => ({
  /** The store "user". */
  profiles,
  service,
  accountAddress: ref(""),
  chatDbKitRef: shallowRef<ChatDbKit | null>(null),
  matrixKit: shallowRef<MatrixKit | null>(null),
  hcrypto: shallowRef<Hcrypto | null>(null),
  /** All timers end when the user leaves the account. */
  timers: new Timers(),
  closeSignal,
  activeRoomId: ref<string | null>(null),

  syncState: ref<string | null>(null),
  /** Progress of the first room list. "degraded": the app starts without it. */
  initialSyncStatus: ref<"loading" | "ready" | "degraded">("loading"),
  /** Whether the first room list was built, or the start is "degraded". */
  roomsInitialized: ref(false),
  /** The account has no rooms. An empty list may otherwise mean that they are not loaded yet. */
  emptyListConfirmed: ref(false),

  conversation: createConversationState(),
  events: createEventsState(),
  members: createMembersState(),
  people: createPeopleState(),
  reading: createReadingState(),
  rooms: createRoomsState(),
});

export type ChatState = ReturnType<typeof createChatState>;
