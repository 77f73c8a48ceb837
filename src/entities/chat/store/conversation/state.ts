import type { MatrixClient, Room } from "matrix-js-sdk";
import { ref, shallowRef } from "vue";
import type { DisplayMessage } from "#entities/chat/types";
import type { MessageTask } from "./composerTask";
import type { Forwarding } from "./forwarding";
import type { PinChange } from "./pinnedMessages";

export const createConversationState = () => ({
  /** How often the user has asked for a conversation so far. */
  openRequests: ref(0),
  /** What somebody has chosen among search results: its room opens there. */
  wantedMessage: shallowRef<{ roomId: string; id: string; foundText: string } | null>(null),
  preOpenUnread: shallowRef<{ roomId: string; count: number } | null>(null),
  /** An edit, a reply, or an edit on top of the reply that it interrupts. */
  messageTasks: shallowRef<readonly MessageTask[]>([]),
  selectionMode: ref(false),
  selectedMessages: shallowRef<ReadonlyMap<string, DisplayMessage>>(new Map()),
  /** What the user forwards: while the room is being chosen, and then, by room id, until it is sent. */
  pendingForwarding: shallowRef<Forwarding | null>(null),
  forwardingByRoom: shallowRef<ReadonlyMap<string, Forwarding>>(new Map()),
  pinnedMessages: shallowRef<DisplayMessage[]>([]),
  pinnedMessageIndex: ref(0),
  pinChanges: new Set<PinChange>(),
  /** How often they were read: what an earlier reading finds late isn't shown. */
  pinReadings: ref(0),
  /** The last work of each name. See `runExclusive.ts`. */
  exclusiveWork: new Map<string, Promise<unknown>>(),
  /** The client's rooms whose events were compared with the stored history, or are being. */
  checkedRooms: new WeakMap<Room, Promise<void>>(),
  /** Room id to the time since when the server answers, but gives none of its history. */
  historyRefusedSince: new Map<string, number>(),
  /** The client in use. */
  startedClient: shallowRef<MatrixClient | null>(null),
});
