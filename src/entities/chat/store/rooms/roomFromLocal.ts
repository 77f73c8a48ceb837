/** Builds what the room list shows of a stored room. */
import { DELETED_PREVIEW, deriveOutboundStatus, resolveLastMessagePreview } from "#entities/chat/db/index";
import type { DisplayMessage, DisplayRoom, LocalRoom } from "#entities/chat/types";
import type { ChatState, DecryptedPreview } from "../state";

/** The last message of a stored room, none while the room has no preview. A decrypted text belongs to one message only. */
export function roomToLastMessage(room: LocalRoom, decrypted?: DecryptedPreview): DisplayMessage | undefined {
  const decryptedText = decrypted?.eventId === room.lastMessageEventId ? decrypted?.text : undefined;
  const content = resolveLastMessagePreview(room.lastMessagePreview, decryptedText);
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

const built = new WeakMap<LocalRoom, { room: DisplayRoom; decrypted?: DecryptedPreview }>();

/** The list entry of a row; the same object until the row or its decrypted text changes, so that views skip it. */
export function roomFromLocal(state: ChatState, row: LocalRoom): DisplayRoom {
  const decrypted = state.decryptedPreviews.get(row.id);
  const known = built.get(row);
  if (known && known.decrypted === decrypted) return known.room;
  const room: DisplayRoom = {
    id: row.id,
    name: row.name,
    avatar: row.avatar,
    isGroup: row.isGroup,
    members: row.members,
    membership: row.membership === "invite" ? "invite" : "join",
    unreadCount: row.unreadCount,
    topic: row.topic,
    updatedAt: row.updatedAt,
    lastMessage: roomToLastMessage(row, decrypted),
    lastMessageReaction: row.lastMessageReaction ?? undefined,
  };
  built.set(row, { room, decrypted });
  return room;
}

/** For a newer row in which nothing shown differs. */
export function keepBuiltRoom(olderRow: LocalRoom, newerRow: LocalRoom): void {
  const known = built.get(olderRow);
  if (known) built.set(newerRow, known);
}
