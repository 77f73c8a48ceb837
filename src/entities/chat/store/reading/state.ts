import { ref } from "vue";
import type { RoomReceipts } from "./peerReceipts";

export const createReadingState = () => ({
  /** By room id, what others and the account itself have read, collected for a moment. */
  newReceipts: new Map<string, RoomReceipts>(),
  /** Room id to the time up to which it was read on this page. The database has it a moment later. */
  newMarkers: new Map<string, number>(),
  /** Rooms in which something has changed what is unread. */
  roomIdsToCount: new Set<string>(),
  isCountingUnread: ref(false),
  /** Room id to the events that only pushes have told of. */
  pushedEvents: new Map<string, Set<string>>(),
  /** Room id to the time up to which it is read, as long as the server does not know. */
  pendingReceipts: new Map<string, { timestamp: number; since: number }>(),
  confirmedReceiptTs: new Map<string, number>(),
  /** When the events were written that the user has read last on another device, by event id, where the client lacks them. */
  receiptTimes: new Map<string, number>(),
  lastReceiptSentAt: new Map<string, number>(),
  lastReceiptFlushAt: ref(0),
  /** When somebody has last done something on this page. */
  lastUseAt: ref(0),
  /** When the page was hidden last. */
  hiddenAt: ref(0),
});
