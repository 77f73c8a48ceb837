import type { MatrixClient } from "matrix-js-sdk";
import { ref, shallowRef } from "vue";
import type { DisplayMessage } from "#entities/chat/types";
import type { MessageTask } from "./composerTask";
import type { Forwarding } from "./forwarding";
import type { PinChange } from "./pinnedMessages";

export const createConversationState = () => ({
  /** How often the user has opened a room or asked for one. See `createRoomOpener`. */
  openRequests: ref(0),
  /** The search result that the user has chosen. The list of messages jumps to it, and marks the found text. */
  wantedMessage: shallowRef<{ roomId: string; id: string; foundText: string } | null>(null),
  /** How many messages were unread when the open room was opened. */
  preOpenUnread: shallowRef<{ roomId: string; count: number } | null>(null),
  /** An edit, a reply, or an edit on top of the reply that it interrupts. */
  messageTasks: shallowRef<readonly MessageTask[]>([]),
  selectionMode: ref(false),
  selectedMessages: shallowRef<ReadonlyMap<string, DisplayMessage>>(new Map()),
  /** Messages to forward while the user chooses the room. */
  pendingForwarding: shallowRef<Forwarding | null>(null),
  /** Messages to forward that wait in the composers of their rooms. */
  forwardingByRoom: shallowRef<ReadonlyMap<string, Forwarding>>(new Map()),
  pinnedMessages: shallowRef<DisplayMessage[]>([]),
  pinnedMessageIndex: ref(0),
  /** Changes that the server has not confirmed yet. */
  pinChanges: new Set<PinChange>(),
  /** Counts the loads of pinned messages, so that a slow one does not replace the result of a later one. */
  pinLoads: ref(0),
  /** By room id, the last pagination token that the server has returned, and when its page was stored, in the page's own time. */
  returnedTokens: new Map<string, { token: string; at: number }>(),
  /** By room id, since when the server has refused to send its history although it can be reached. */
  historyRefusedSince: new Map<string, number>(),
  /** The open room, if the server has refused its history for too long: the missing messages may be lost. Else empty. */
  lostHistoryRoomId: ref(""),
  /** The client that `handleNewClient` has seen last. */
  startedClient: shallowRef<MatrixClient | null>(null),
});
