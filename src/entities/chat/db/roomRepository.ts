/** Access to the table `rooms`: the room list, last messages, read markers and deleted rooms. */
import type { DeleteReason, LastReaction, LocalMessage, LocalRoom, MessageType } from "#entities/chat/types";
import type { ChatDatabase } from "./database";
import { localMessageTimelineId } from "./displayMessage";
import { gapsKey } from "./historyGaps";
import { lastMessageOf, lastReactionOf, PREVIEW_LENGTH } from "./lastMessage";
import { deleteMessagesOf } from "./messageRemoval";
import { observeRoomChanges, type RoomChange } from "./roomChanges";
import { mergeRoom, newRoom, type RoomSyncInput } from "./roomSync";

/** The clean-up keeps a room that the client no longer lists for this long after the sync has last changed its row. */
export const ORPHAN_SYNC_SAFETY_MS = 24 * 60 * 60 * 1000;
/** The clean-up keeps a room that the account has left for this long after its last message. */
export const ACTIVE_ROOM_SAFETY_MS = 24 * 60 * 60 * 1000;

const TOMBSTONE_RETENTION_MS = 30 * 24 * 60 * 60 * 1000;
const noLastMessage = {
  lastMessagePreview: null,
  lastMessageTimestamp: null,
  lastMessageSenderId: null,
  lastMessageType: null,
  lastMessageEventId: null,
  lastMessageReaction: null,
  lastMessageLocalStatus: null,
  lastMessageDecryptionStatus: undefined,
  lastMessageCallInfo: undefined,
  lastMessageSystemMeta: undefined,
} satisfies Partial<LocalRoom>;

/**
 * Whether the last message is only known from a push notification. Its time may be too late, so any message that arrives
 * replaces it.
 */
export const isFromPush = ({ lastMessageEventId, lastMessageLocalStatus }: LocalRoom): boolean =>
  !!lastMessageEventId && !lastMessageLocalStatus;

/** The changes that make a message the last one of its room. Undefined if a newer one is shown, unless `force` is set. */
export function changesForLast(room: LocalRoom, message: LocalMessage, force = false): Partial<LocalRoom> | undefined {
  const { timestamp } = message;
  const isSame = room.lastMessageEventId === localMessageTimelineId(message);
  const isShown = !room.lastMessageEventId || isSame;
  if (!force && !isShown && timestamp < (room.lastMessageTimestamp || 0)) return undefined;
  if (timestamp <= (room.clearedAtTs || 0)) return undefined;
  return {
    lastMessageReaction: isSame ? room.lastMessageReaction : lastReactionOf(message),
    ...lastMessageOf(message),
    updatedAt: Math.max(timestamp, room.updatedAt || 0),
  };
}

const tombstone = (deleteReason: DeleteReason, deletedUpTo?: number) =>
  ({ isDeleted: true, deletedAt: Date.now(), deleteReason, deletedUpTo, membership: "leave" }) as const;

export class RoomRepository {
  constructor(private readonly db: ChatDatabase) {}

  /** The joined and invited rooms. */
  async getAllRooms(): Promise<LocalRoom[]> {
    // without an index: with one, the browser would return the rows one by one
    const rooms = await this.db.rooms.toArray();
    return this.healUpdatedAt(
      rooms.filter(({ membership, isDeleted }) => !isDeleted && (membership === "join" || membership === "invite")),
    );
  }

  /** Adds a missing `updatedAt` to the given rooms. Does not write to the database. */
  healUpdatedAt(rooms: LocalRoom[]): LocalRoom[] {
    for (const room of rooms) room.updatedAt ||= room.lastMessageTimestamp || 1;
    return rooms;
  }

  async getRoom(roomId: string): Promise<LocalRoom | undefined> {
    return this.db.rooms.get(roomId);
  }

  async upsertRoom(room: LocalRoom): Promise<void> {
    await this.db.rooms.put(room);
  }

  async updateRoom(roomId: string, changes: Partial<LocalRoom>): Promise<void> {
    await this.db.rooms.update(roomId, changes);
  }

  /** Merges the Matrix client's data of rooms. The last message is kept. */
  async bulkSyncRooms(entries: readonly RoomSyncInput[]): Promise<void> {
    if (!entries.length) return;
    await this.db.transaction("rw", this.db.rooms, async () => {
      const stored = await this.db.rooms.bulkGet(entries.map(({ id }) => id));
      const rows = entries.flatMap((entry, i) => (stored[i] ? mergeRoom(stored[i], entry) : newRoom(entry)) ?? []);
      await this.db.rooms.bulkPut(rows);
    });
  }

  /** Reads and updates a room in one transaction. Returns whether it has changed. */
  private async change(
    roomId: string,
    change: (room: LocalRoom) => Partial<LocalRoom> | undefined | false,
  ): Promise<boolean> {
    return this.db.transaction("rw", this.db.rooms, async () => {
      const room = await this.db.rooms.get(roomId);
      const changes = room && change(room);
      if (!changes) return false;
      await this.db.rooms.update(roomId, changes);
      return true;
    });
  }

  /** Does nothing if a newer message is shown, unless `force` is set, or if the message was cleared. */
  async updateLastMessage(message: LocalMessage, force = false): Promise<void> {
    await this.change(message.roomId, (room) => changesForLast(room, message, force));
  }

  async clearLastMessage(roomId: string): Promise<void> {
    await this.updateRoom(roomId, noLastMessage);
  }

  /** Does nothing if the message is not the room's last one. */
  async updateLastMessageReaction(roomId: string, eventId: string, reaction: LastReaction | null): Promise<void> {
    await this.change(roomId, (room) => room.lastMessageEventId === eventId && { lastMessageReaction: reaction });
  }

  async setUnreadCount(roomId: string, unreadCount: number): Promise<void> {
    await this.updateRoom(roomId, { unreadCount });
  }

  /** Stores up to which time others have read own messages, by room id. */
  async advanceOutboundWatermarks(times: ReadonlyMap<string, number>): Promise<void> {
    await this.db.transaction("rw", this.db.rooms, async () => {
      const rooms = (await this.db.rooms.bulkGet([...times.keys()])).filter((room) => room !== undefined);
      const read = rooms.map((room) => ({ ...room, lastReadOutboundTs: times.get(room.id)! }));
      await this.db.rooms.bulkPut(
        read.filter((room, i) => room.lastReadOutboundTs > (rooms[i].lastReadOutboundTs ?? 0)),
      );
    });
  }

  /** The user has read up to `timestamp`, and `unreadCount` messages are left. Returns whether the read marker has moved. */
  async markAsRead(roomId: string, timestamp: number, unreadCount = 0): Promise<boolean> {
    return this.change(
      roomId,
      (room) => timestamp > (room.lastReadInboundTs ?? 0) && { lastReadInboundTs: timestamp, unreadCount },
    );
  }

  /** Deletes the room and its messages. The row is deleted last: if the page is closed before, it shows that work is left. */
  async removeRoom(roomId: string): Promise<void> {
    await deleteMessagesOf(this.db, roomId);
    await this.db.syncState.delete(gapsKey(roomId));
    await this.db.rooms.delete(roomId);
  }

  async bulkRemoveRooms(roomIds: readonly string[]): Promise<void> {
    for (const roomId of roomIds) await this.removeRoom(roomId);
  }

  async tombstoneRoom(roomId: string, reason: DeleteReason, deletedUpTo?: number): Promise<void> {
    if (await this.db.rooms.update(roomId, tombstone(reason, deletedUpTo))) return;
    if (!(await this.db.rooms.get(roomId))) {
      console.warn(`[RoomRepo] tombstoneRoom: room ${roomId} was not found in the local database`);
    }
  }

  async bulkTombstoneRooms(roomIds: readonly string[], reason: DeleteReason = "removed"): Promise<void> {
    if (roomIds.length) await this.db.rooms.where("id").anyOf(roomIds).modify(tombstone(reason));
  }

  async reviveRoom(roomId: string, membership?: LocalRoom["membership"]): Promise<void> {
    const alive = { isDeleted: false, deletedAt: null, deleteReason: null, deletedUpTo: undefined };
    await this.updateRoom(roomId, { ...alive, ...(membership && { membership }) });
  }

  /** Deletes long-tombstoned rooms with their messages. Returns how many rooms. */
  async garbageCollectTombstones(maxAgeMs = TOMBSTONE_RETENTION_MS): Promise<number> {
    const oldest = Date.now() - maxAgeMs;
    const rooms = (await this.db.rooms.toArray()).filter(
      ({ isDeleted, deletedAt }) => isDeleted && !!deletedAt && deletedAt < oldest,
    );
    await this.bulkRemoveRooms(rooms.map(({ id }) => id));
    if (rooms.length) console.info(`[RoomRepo] GC: cleaned ${rooms.length} tombstoned rooms`);
    return rooms.length;
  }

  /** Shows the message of a push notification that arrived before the sync. Returns whether it was new. */
  async optimisticUpdateFromPush(
    roomId: string,
    preview: string,
    timestamp: number,
    senderId?: string,
    type: MessageType = "text",
    eventId?: string,
  ): Promise<boolean> {
    // while the application is open, the sync is usually faster than the push
    const isStored = async () => !!eventId && (await this.db.messages.where("eventId").equals(eventId).count()) > 0;
    const show = (room: LocalRoom) => {
      const isNew = timestamp > (room.lastMessageTimestamp || 0) && timestamp > (room.clearedAtTs || 0);
      if (room.isDeleted || !isNew) return false;
      return {
        ...noLastMessage, // else details of the previous message would be shown with the new text
        lastMessagePreview: preview.slice(0, PREVIEW_LENGTH),
        lastMessageTimestamp: timestamp,
        lastMessageType: type,
        updatedAt: Math.max(timestamp, room.updatedAt || 0),
        unreadCount: (room.unreadCount || 0) + 1,
        lastMessageSenderId: senderId ?? null,
        lastMessageEventId: eventId ?? null,
      };
    };
    return this.db.changeMessages(async () => !(await isStored()) && (await this.change(roomId, show)));
  }

  /** Messages up to `clearedAtTs` are no longer shown or stored in this room. The caller deletes them. */
  async clearHistory(roomId: string, clearedAtTs: number): Promise<void> {
    await this.updateRoom(roomId, {
      ...noLastMessage,
      clearedAtTs,
      unreadCount: 0,
      paginationToken: null,
      hasMoreHistory: false,
    });
  }

  async getClearedAtTs(roomId: string): Promise<number | undefined> {
    return (await this.getRoom(roomId))?.clearedAtTs;
  }

  observeRoomChanges(callback: (changes: RoomChange[]) => void): () => void {
    return observeRoomChanges(this.db, callback);
  }
}

export type RoomHealth = { action: "keep" } | { action: "tombstone"; reason: "left" | "banned" };

/** What to do with an opened room, by the own membership that the Matrix client knows. */
export function classifyOpenedRoomHealth(knownToClient: boolean, membership?: string): RoomHealth {
  if (knownToClient && membership === "leave") return { action: "tombstone", reason: "left" };
  if (knownToClient && membership === "ban") return { action: "tombstone", reason: "banned" };
  return { action: "keep" };
}
