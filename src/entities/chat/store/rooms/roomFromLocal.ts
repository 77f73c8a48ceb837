/** Builds the entries of the room list from stored rooms. */
import { DELETED_PREVIEW, deriveOutboundStatus } from "#entities/chat/db/index";
import type { DisplayMessage, DisplayRoom, LocalRoom } from "#entities/chat/types";

/** Undefined while the room has no preview. */
function roomToLastMessage(room: LocalRoom): DisplayMessage | undefined {
  const content = room.lastMessagePreview;
  if (!content) return undefined;
  const timestamp = room.lastMessageTimestamp ?? 0;
  return {
    id: room.lastMessageEventId ?? "",
    roomId: room.id,
    senderId: room.lastMessageSenderId ?? "",
    content,
    timestamp,
    status: deriveOutboundStatus(room.lastMessageLocalStatus ?? "synced", timestamp, room.lastReadOutboundTs ?? 0),
    type: room.lastMessageType ?? "text",
    deleted: content === DELETED_PREVIEW,
    decryptionStatus: room.lastMessageDecryptionStatus,
    callInfo: room.lastMessageCallInfo,
    systemMeta: room.lastMessageSystemMeta,
  };
}

const entryCache = new WeakMap<LocalRoom, DisplayRoom>();

/** The list entry of a row; the same object until the row changes, so that views skip it. */
export function roomFromLocal(row: LocalRoom): DisplayRoom {
  const known = entryCache.get(row);
  if (known) return known;
  const { id, name, avatar, isGroup, members, invitedMembers, unreadCount, topic, updatedAt } = row;
  const room: DisplayRoom = {
    id,
    name,
    avatar,
    isGroup,
    members,
    invitedMembers,
    membership: row.membership === "invite" ? "invite" : "join",
    unreadCount,
    topic,
    updatedAt,
    lastMessage: roomToLastMessage(row),
    lastMessageReaction: row.lastMessageReaction ?? undefined,
  };
  entryCache.set(row, room);
  return room;
}

/** Keeps the list entry for a newer row that looks the same. */
export function reuseBuiltRoom(olderRow: LocalRoom, newerRow: LocalRoom): void {
  const known = entryCache.get(olderRow);
  if (known) entryCache.set(newerRow, known);
}
