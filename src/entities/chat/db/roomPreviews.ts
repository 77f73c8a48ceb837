/** Keeps each room's last message in the room list what the stored messages say. */
import type { FileInfo, LocalMessage, LocalRoom, MessageType } from "#entities/chat/types";
import { translate, type TextKey } from "#shared/i18n/index";
import type { ChatDatabase } from "./database";
import { awaitsDecryption, isDeletedMessage } from "./displayMessage";
import type { MessageRepository } from "./messageRepository";
import { DELETED_PREVIEW, type RoomRepository } from "./roomRepository";
import { newRoom } from "./roomSync";

/** The words for messages whose content is no text to show. */
const typeWords: Partial<Record<MessageType, TextKey>> = {
  image: "message.photo",
  video: "message.video",
  audio: "message.voiceMessage",
  videoCircle: "message.videoMessage",
};

export class RoomPreviews {
  constructor(
    protected readonly db: ChatDatabase,
    protected readonly messages: MessageRepository,
    protected readonly rooms: RoomRepository,
  ) {}

  getPreviewText(type: MessageType, content: string, amount?: number, fileInfo?: FileInfo): string {
    if (type === "file") return fileInfo?.name || translate("message.file");
    if (type === "transfer") return `${amount ?? 0} NUVOT`;
    return typeWords[type] ? translate(typeWords[type]) : content;
  }

  /** Shows the message as its room's last, unless a newer one is there (`force`: even then). */
  async updateRoomPreview(message: LocalMessage, force = false): Promise<void> {
    const { type, content, transferInfo, fileInfo, timestamp, senderId, eventId, clientId } = message;
    const isDeleted = isDeletedMessage(message);
    const text = this.getPreviewText(type, content, transferInfo?.amount, fileInfo);
    const last = {
      preview: isDeleted ? DELETED_PREVIEW : text.trim() ? text : "[message]",
      timestamp,
      senderId,
      type,
      eventId: eventId ?? clientId,
      localStatus: message.status,
      callInfo: message.callInfo,
      systemMeta: message.systemMeta,
      isUndecrypted: !isDeleted && awaitsDecryption(message),
    };
    await this.rooms.updateLastMessage(message.roomId, last, force);
  }

  /** A room may be met first in a message; the room list fills in the rest later. */
  async ensureRoomExists(roomId: string): Promise<LocalRoom> {
    const room = await this.rooms.getRoom(roomId);
    if (room) return room;
    const placeholder = newRoom({ id: roomId, name: roomId, avatar: "", topic: "", syncedAt: 0 });
    await this.rooms.upsertRoom(placeholder);
    return placeholder;
  }
}
