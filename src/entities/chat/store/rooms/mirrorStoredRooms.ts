/** Mirrors the joined and invited rows of the rooms table in memory, from the moment an account's database is there. */
import { triggerRef, watch } from "vue";
import { roomIdOf, type RoomChange } from "#entities/chat/db/index";
import type { ChatDbKit } from "#entities/chat/kit/index";
import type { LocalRoom } from "#entities/chat/types";
import { stopPreviewWait } from "./previewWait";
import { keepBuiltRoom } from "./roomFromLocal";
import { queueChangedRows, rebuildSortedRooms } from "./sortedRooms";
import type { ChatState } from "../state";
import { countDiffering } from "./unreadCounts";
import { writeMissedPreviews } from "./writeRooms";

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
] as const satisfies (keyof LocalRoom)[];

const isShownAlike = (a: LocalRoom, b: LocalRoom) =>
  a.members.length === b.members.length && SHOWN_FIELDS.every((field) => a[field] === b[field]);

const isListed = (row: LocalRoom) => !row.isDeleted && (row.membership === "join" || row.membership === "invite");

function applyChanges(state: ChatState, changes: RoomChange[]): void {
  const rows = state.storedRoomMap.value;
  const changed: string[] = [];
  for (const change of changes) {
    if (change.type === "delete" || !isListed(change.room)) {
      const roomId = roomIdOf(change);
      if (rows.delete(roomId)) changed.push(roomId);
      continue;
    }
    const row = { ...change.room, updatedAt: change.room.updatedAt || change.room.lastMessageTimestamp || 1 };
    const previous = rows.get(row.id);
    rows.set(row.id, row);
    if (row.lastMessagePreview) stopPreviewWait(state, row.id);
    if (previous && isShownAlike(previous, row)) keepBuiltRoom(previous, row);
    else changed.push(row.id);
  }
  if (!changed.length) return;
  triggerRef(state.storedRoomMap);
  queueChangedRows(state, changed);
}

async function loadRows(state: ChatState, kit: ChatDbKit, newerIds: ReadonlySet<string>): Promise<void> {
  const rows = await kit.rooms.getAllRooms();
  for (const row of rows) {
    if (!newerIds.has(row.id)) state.storedRoomMap.value.set(row.id, row);
    if (row.clearedAtTs) kit.eventWriter.setClearedAtTs(row.id, row.clearedAtTs);
  }
  triggerRef(state.storedRoomMap);
  await rebuildSortedRooms(state);
  state.storedRoomsReady.value = true;
  // the client may have been quicker to tell of its rooms
  await writeMissedPreviews(state, [...state.roomIndex.value.values()]);
  countDiffering(state);
}

export function watchStoredRooms(state: ChatState): void {
  watch(
    state.chatDbKitRef,
    (kit, _previous, onCleanup) => {
      state.storedRoomMap.value = new Map();
      state.storedRoomsReady.value = false;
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
