/** Merging the Matrix client's view of a room into its stored row. */
import type { LocalRoom } from "#entities/chat/types";

/** A field takes part when it is given, also as null. Of a stored room's last message only its messages tell. */
export interface RoomSyncInput extends Partial<LocalRoom> {
  id: string;
}

const shown = [
  "name",
  "avatar",
  "isGroup",
  "members",
  "invitedMembers",
  "membership",
  "topic",
  "historyVisibility",
  "joinedAt",
] as const satisfies (keyof LocalRoom)[];

/** Told once, with a room that is new: its messages may be stored a moment earlier, and have made a row that lacks them. */
const toldAtFirst = ["unreadCount", "clearedAtTs"] as const satisfies (keyof LocalRoom)[];

const isSame = (a: unknown, b: unknown) =>
  (a ?? null) === (b ?? null) ||
  (Array.isArray(a) && Array.isArray(b) && a.length === b.length && a.every((one, i) => one === b[i]));

export function newRoom(input: RoomSyncInput): LocalRoom {
  return {
    name: "",
    isGroup: false,
    members: [],
    membership: "join",
    unreadCount: 0,
    updatedAt: Date.now(),
    syncedAt: Date.now(),
    hasMoreHistory: true,
    paginationToken: null,
    lastReadInboundTs: 0,
    lastReadOutboundTs: 0,
    isDeleted: false,
    deletedAt: null,
    deleteReason: null,
    lastMessageReaction: null,
    historyVisibility: null,
    ...Object.fromEntries(Object.entries(input).filter(([, value]) => value !== undefined)),
    id: input.id,
  };
}

/** The new row, or nothing when the stored one says the same. */
export function mergeRoom(stored: LocalRoom, input: RoomSyncInput): LocalRoom | undefined {
  const isNewer = (input.updatedAt ?? 0) > (stored.updatedAt ?? 0);
  const looksDifferent = shown.some((field) => field in input && !isSame(input[field], stored[field]));
  const isPeerNew = !!input.peer && !stored.peer;
  const isOpenNow = !!input.isOpen && !stored.isOpen;
  if (!isNewer && !looksDifferent && !isPeerNew && !isOpenNow && !stored.isDeleted) return undefined;

  // the client lists the room: a tombstone no longer holds
  const merged: LocalRoom = { ...stored, isDeleted: false, deletedAt: null, deleteReason: null };
  for (const field of [...shown, "syncedAt"] as const)
    if (field in input) Object.assign(merged, { [field]: input[field] });
  for (const field of stored.syncedAt ? [] : toldAtFirst)
    if (input[field]) Object.assign(merged, { [field]: input[field] });
  if (stored.lastReadInboundTs) merged.unreadCount = stored.unreadCount; // with each reading it is counted anew
  if (isPeerNew) merged.peer = input.peer; // once known, no later state of the room changes it
  if (isOpenNow) merged.isOpen = true;
  merged.updatedAt = Math.max(stored.updatedAt ?? 0, input.updatedAt ?? 0);
  return merged;
}
