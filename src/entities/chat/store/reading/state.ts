import { ref } from "vue";
import type { RoomReceipts } from "./receivedReceipts";

export const createReadingState = () => ({
  /** By room id, receipts that are handled together in a moment. */
  newReceipts: new Map<string, RoomReceipts>(),
  /** By room id, the read marker as moved on this page. The database has it a moment later. */
  newMarkers: new Map<string, number>(),
  /** Rooms whose unread messages are to be counted again. */
  roomIdsToCount: new Set<string>(),
  isCountingUnread: ref(false),
  /** By room id, events that are known only from push notifications so far. */
  pushedEvents: new Map<string, Set<string>>(),
  /** By room id, the read marker that the server has not confirmed yet, and since when. */
  pendingReceipts: new Map<string, { timestamp: number; since: number }>(),
  confirmedReceiptTs: new Map<string, number>(),
  /** By event id, the times of events that the user's receipts name and the client does not have. */
  receiptTimes: new Map<string, number>(),
  lastReceiptSentAt: new Map<string, number>(),
  lastReceiptFlushAt: ref(0),
  /** Time of the last input on this page. */
  lastUseAt: ref(0),
  hiddenAt: ref(0),
});
