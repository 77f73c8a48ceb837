/**
 * All that the store "chat" holds for its account. What a folder looks after stands under the folder's name, and is made in its own
 * `state.ts`: the other folders read it, and call a function of that one to change it. The rest is common. The store's modules take
 * the whole as their first argument; nothing else holds chat state.
 *
 * Lists and maps are shallow: replace them, or change them in place and call `triggerRef`. Maps that are not refs are
 * never shown.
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

/** What the chat needs of the store "user". */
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
  /** Timers of this account's work; all end when the account is left. */
  timers: new Timers(),
  closeSignal,
  activeRoomId: ref<string | null>(null),

  syncState: ref<string | null>(null),
  /** Progress of the first room list; "degraded" means that the start goes on without it. */
  initialSyncStatus: ref<"loading" | "ready" | "degraded">("loading"),
  /** A first room list was built, or the start was declared degraded. */
  roomsInitialized: ref(false),
  emptyListConfirmed: ref(false),

  conversation: createConversationState(),
  events: createEventsState(),
  members: createMembersState(),
  people: createPeopleState(),
  reading: createReadingState(),
  rooms: createRoomsState(),
});

export type ChatState = ReturnType<typeof createChatState>;
