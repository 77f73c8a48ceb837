/** Merges the Matrix client's data of a room into its stored row. */
import type { LocalRoom } from "#entities/chat/types";

/**
 * The given `syncedFields` replace the stored ones, also with null. Most other fields, such as those of the last message, only
 * count for a new room.
 */
export interface RoomSyncInput extends Partial<LocalRoom> {
  id: string;
}

const syncedFields = [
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

/** Only taken over at the first sync of a room. Its row may exist already, if a message was stored before. */
const initialFields = ["unreadCount", "clearedAtTs"] as const satisfies (keyof LocalRoom)[];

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

/** The new row, or undefined if nothing has changed. */
export function mergeRoom(stored: LocalRoom, input: RoomSyncInput): LocalRoom | undefined {
  const isNewer = (input.updatedAt ?? 0) > (stored.updatedAt ?? 0);
  const hasChanged = syncedFields.some((field) => field in input && !isSame(input[field], stored[field]));
  const isPeerNew = !!input.peer && !stored.peer;
  const isUnencryptedNow = !!input.isOpen && !stored.isOpen;
  if (!isNewer && !hasChanged && !isPeerNew && !isUnencryptedNow && !stored.isDeleted) return undefined;

  // the client lists the room, so it is no longer deleted
  const merged: LocalRoom = { ...stored, isDeleted: false, deletedAt: null, deleteReason: null };
  for (const field of [...syncedFields, "syncedAt"] as const)
    if (field in input) Object.assign(merged, { [field]: input[field] });
  for (const field of stored.syncedAt ? [] : initialFields)
    if (input[field]) Object.assign(merged, { [field]: input[field] });
  if (stored.lastReadInboundTs) merged.unreadCount = stored.unreadCount; // it is counted again each time the user reads
  if (isPeerNew) merged.peer = input.peer; // once known, it never changes, whatever the server says
  if (isUnencryptedNow) merged.isOpen = true;
  merged.updatedAt = Math.max(stored.updatedAt ?? 0, input.updatedAt ?? 0);
  return merged;
}
