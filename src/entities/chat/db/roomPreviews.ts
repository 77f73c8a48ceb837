/** Keeps each room's last message in the room list what the stored messages say. */
import type { LocalMessage, LocalRoom } from "#entities/chat/types";
import type { ChatDatabase } from "./database";
import { awaitsDecryption, isDeletedMessage } from "./displayMessage";
import type { MessageRepository } from "./messageRepository";
import { previewText } from "./previewText";
import { changesForLast, DELETED_PREVIEW, isFromPush, type LastMessage, type RoomRepository } from "./roomRepository";
import { newRoom } from "./roomSync";

/**
 * A room may be met first in a message; the client tells the rest later. Until then it counts as a group: what can be done with a
 * conversation of two, such as ending it, may not happen to one.
 */
const placeholderFor = (id: string) => newRoom({ id, name: id, isGroup: true, avatar: "", topic: "", syncedAt: 0 });

export class RoomPreviews {
  constructor(
    protected readonly db: ChatDatabase,
    protected readonly messages: MessageRepository,
    protected readonly rooms: RoomRepository,
  ) {}

  private lastFrom(message: LocalMessage): LastMessage {
    const { type, timestamp, senderId, eventId, clientId } = message;
    const isDeleted = isDeletedMessage(message);
    return {
      preview: isDeleted ? DELETED_PREVIEW : previewText(message),
      timestamp,
      senderId,
      type,
      eventId: eventId ?? clientId,
      localStatus: message.status,
      callInfo: message.callInfo,
      systemMeta: message.systemMeta,
      isUndecrypted: !isDeleted && awaitsDecryption(message),
    };
  }

  /** Shows the message as its room's last, unless a newer one is there (`force`: even then). */
  async updateRoomPreview(message: LocalMessage, force = false): Promise<void> {
    await this.rooms.updateLastMessage(message.roomId, this.lastFrom(message), force);
  }

  /**
   * Brings rooms up to their newest stored messages, which may have been edited or deleted already: those of `changed`, and
   * those that show none yet. However many they are, they are read and written together.
   */
  protected async showNewest(roomIds: readonly string[], changed: ReadonlySet<string>): Promise<void> {
    const stored = await this.db.rooms.bulkGet([...roomIds]);
    const update = async (roomId: string, row?: LocalRoom) => {
      const room = row ?? placeholderFor(roomId);
      const [newest] =
        changed.has(roomId) || !room.lastMessagePreview ? await this.messages.getMessages(roomId, 1) : [];
      const changes = newest && changesForLast(room, this.lastFrom(newest), isFromPush(room));
      return changes || !row ? [{ ...room, ...changes }] : [];
    };
    await this.db.rooms.bulkPut((await Promise.all(roomIds.map((roomId, i) => update(roomId, stored[i])))).flat());
  }

  async ensureRoomExists(roomId: string): Promise<void> {
    if (!(await this.rooms.getRoom(roomId))) await this.rooms.upsertRoom(placeholderFor(roomId));
  }
}
