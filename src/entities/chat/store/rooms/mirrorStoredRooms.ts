/** Keeps `storedRoomMap`, the mirror of the table `rooms`, in step with the database. */
import { triggerRef, watch } from "vue";
import { mergeRoom, roomIdOf, type RoomChange } from "#entities/chat/db/index";
import type { ChatDbKit } from "#entities/chat/kit/index";
import type { LocalRoom } from "#entities/chat/types";
import { followLeaveInOtherTab } from "../members/leavingRooms";
import { reuseBuiltRoom } from "./roomFromLocal";
import { queueChangedRows, rebuildSortedRooms } from "./sortedRooms";
import type { ChatState } from "../state";
import { recountDiffering } from "../reading/recountUnread";
import { sendReceiptForOtherTab } from "../reading/sendReceipts";

const SHOWN_FIELDS = [
  "unreadCount",
  "lastMessageLocalStatus",
  "lastMessagePreview",
  "lastMessageTimestamp",
  "lastReadOutboundTs",
  "lastReadInboundTs",
  "name",
  "avatar",
  "isGroup",
  "membership",
  "lastMessageSenderId",
  "lastMessageEventId",
  "lastMessageDecryptionStatus",
  "lastMessageReaction",
  "historyVisibility",
  "topic",
  "newReaders",
  "isOpen",
  "joinedAt",
] as const satisfies (keyof LocalRoom)[];

const hasSameIds = (a: string[] = [], b: string[] = []) =>
  a.length === b.length && a.every((member, i) => member === b[i]);

const looksTheSame = (a: LocalRoom, b: LocalRoom) =>
  SHOWN_FIELDS.every((field) => a[field] === b[field]) &&
  hasSameIds(a.members, b.members) &&
  hasSameIds(a.invitedMembers, b.invitedMembers);

const isListed = (row: LocalRoom) => !row.isDeleted && (row.membership === "join" || row.membership === "invite");

/** Adds the client's changes that are not in the database yet. */
function withUnstored({ rooms }: ChatState, row: LocalRoom): LocalRoom {
  const unstored = rooms.unstoredRooms.get(row.id);
  return (unstored && mergeRoom(row, unstored)) ?? row;
}

/** Mirrors a row of a room that is listed. Returns whether the list has to show something new. */
function mirrorRow(state: ChatState, row: LocalRoom): boolean {
  const rows = state.rooms.storedRoomMap.value;
  row.updatedAt ||= row.lastMessageTimestamp || 1;
  const previous = rows.get(row.id);
  rows.set(row.id, row);
  if (previous && row.lastReadInboundTs > previous.lastReadInboundTs) sendReceiptForOtherTab(state, row.id);
  if (!previous || !looksTheSame(previous, row)) return true;
  reuseBuiltRoom(previous, row);
  return false;
}

function applyChange(state: ChatState, change: RoomChange): boolean {
  const row = change.type === "delete" ? undefined : { ...withUnstored(state, change.room) };
  if (row && isListed(row)) return mirrorRow(state, row);
  const roomId = roomIdOf(change);
  const wasListed = state.rooms.storedRoomMap.value.delete(roomId);
  if (wasListed && row) followLeaveInOtherTab(state, roomId);
  return wasListed;
}

function applyChanges(state: ChatState, changes: RoomChange[]): void {
  const shown = changes.filter((change) => applyChange(state, change));
  if (!shown.length) return;
  triggerRef(state.rooms.storedRoomMap);
  queueChangedRows(state, shown.map(roomIdOf));
}

async function loadRows(state: ChatState, kit: ChatDbKit, newerIds: ReadonlySet<string>): Promise<void> {
  const rows = await kit.rooms.getAllRooms();
  for (const row of rows) {
    if (!newerIds.has(row.id)) state.rooms.storedRoomMap.value.set(row.id, withUnstored(state, row));
    if (row.clearedAtTs) kit.eventWriter.setClearedAtTs(row.id, row.clearedAtTs);
  }
  triggerRef(state.rooms.storedRoomMap);
  await rebuildSortedRooms(state);
  state.rooms.storedRoomsReady.value = true;
  recountDiffering(state); // the client may have had its rooms before the database
}

export function watchStoredRooms(state: ChatState): void {
  watch(
    state.chatDbKitRef,
    (kit, _previous, onCleanup) => {
      state.rooms.storedRoomMap.value = new Map();
      state.rooms.storedRoomsReady.value = false;
      if (!kit) return;
      const newerIds = new Set<string>();
      onCleanup(
        kit.rooms.observeRoomChanges((changes) => {
          for (const change of changes) newerIds.add(roomIdOf(change));
          applyChanges(state, changes);
        }),
      );
      loadRows(state, kit, newerIds).catch((error: unknown) =>
        console.warn("[chat-store] stored rooms could not be read:", error),
      );
    },
    { flush: "sync", immediate: true },
  );
}
