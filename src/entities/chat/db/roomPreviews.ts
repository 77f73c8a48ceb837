/** Keeps each room's last message in the room list what the stored messages say. */
import type { LocalMessage, LocalRoom } from "#entities/chat/types";
import { isEqual } from "#shared/lib/isEqual";
import type { ChatDatabase } from "./database";
import type { MessageRepository } from "./messageRepository";
import { changesForLast, isFromPush, type RoomRepository } from "./roomRepository";
import { newRoom } from "./roomSync";
import { GaplessRooms } from "./gaplessRooms";

/**
 * A room may be met first in a message; the client tells the rest later. Until then it counts as a group: what can be done with a
 * conversation of two, such as ending it, may not happen to one.
 */
const placeholderFor = (id: string) => newRoom({ id, name: id, isGroup: true, avatar: "", topic: "", syncedAt: 0 });

export class RoomPreviews {
  readonly gaplessRooms = new GaplessRooms();

  constructor(
    protected readonly db: ChatDatabase,
    protected readonly messages: MessageRepository,
    protected readonly rooms: RoomRepository,
  ) {}

  /**
   * Brings rooms up to their newest stored messages, which may have been edited or deleted already: those of `changed`, and
   * those that show none yet. However many they are, they are read and written together, with what else `change` says of them.
   */
  protected async showNewest(
    roomIds: readonly string[],
    changed: ReadonlySet<string>,
    change: (room: LocalRoom, newest: LocalMessage) => Promise<Partial<LocalRoom> | undefined> = async () => undefined,
  ): Promise<void> {
    const stored = await this.db.rooms.bulkGet([...roomIds]);
    const update = async (roomId: string, row?: LocalRoom) => {
      const room = row ?? placeholderFor(roomId);
      const [newest] =
        changed.has(roomId) || !room.lastMessagePreview ? await this.messages.getMessages(roomId, 1) : [];
      const last = newest && changesForLast(room, newest, isFromPush(room));
      const rest = newest && changed.has(roomId) ? await change(room, newest) : undefined;
      const shown = { ...room, ...last, ...rest };
      return row && isEqual(row, shown) ? [] : [shown];
    };
    await this.db.rooms.bulkPut((await Promise.all(roomIds.map((roomId, i) => update(roomId, stored[i])))).flat());
  }

  async ensureRoomExists(roomId: string): Promise<void> {
    if (!(await this.rooms.getRoom(roomId))) await this.rooms.upsertRoom(placeholderFor(roomId));
  }
}
