/** Copies a message into the fields of its room's row that start with `lastMessage`. */
import type { LastReaction, LocalMessage, LocalRoom } from "#entities/chat/types";
import type { ChatDatabase } from "./database";
import { isDeletedMessage, localMessageTimelineId, sendingStatusOf } from "./displayMessage";
import { previewText } from "./previewText";

export const PREVIEW_LENGTH = 200;
export const DELETED_PREVIEW = "🚫 Message deleted";

export function lastMessageOf(message: LocalMessage): Partial<LocalRoom> {
  const { timestamp, senderId, type, decryptionStatus } = message;
  const isDeleted = isDeletedMessage(message);
  return {
    lastMessagePreview: isDeleted ? DELETED_PREVIEW : previewText(message).slice(0, PREVIEW_LENGTH),
    lastMessageTimestamp: timestamp,
    lastMessageSenderId: senderId,
    lastMessageType: type,
    lastMessageEventId: localMessageTimelineId(message),
    lastMessageLocalStatus: sendingStatusOf(message),
    lastMessageDecryptionStatus: isDeleted || decryptionStatus === "ok" ? undefined : decryptionStatus,
    lastMessageCallInfo: isDeleted ? undefined : message.callInfo,
    lastMessageSystemMeta: isDeleted ? undefined : message.systemMeta,
    ...(isDeleted && { lastMessageReaction: null }),
  };
}

/** For a message that already has reactions when it becomes the room's last one. */
export function lastReactionOf({ reactions, timestamp }: LocalMessage): LastReaction | null {
  const [emoji, given] = Object.entries(reactions ?? {}).at(-1) ?? [];
  const senderAddress = given?.users.at(-1);
  return emoji && senderAddress ? { emoji, senderAddress, timestamp } : null;
}

/** Has to be called after each change of a message, since the room list may show it. `formerIds` are its ids before that. */
export async function refreshLast(db: ChatDatabase, localId: number, ...formerIds: string[]): Promise<void> {
  const message = await db.messages.get(localId);
  const room = message && (await db.rooms.get(message.roomId));
  if (room && [localMessageTimelineId(message), ...formerIds].includes(room.lastMessageEventId ?? ""))
    await db.rooms.update(room.id, lastMessageOf(message));
}
