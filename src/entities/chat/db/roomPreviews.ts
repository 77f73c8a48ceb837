/** Keeps the last message in each room's row up to date with the stored messages. */
import type { LocalMessage, LocalRoom } from "#entities/chat/types";
import { isEqual } from "#shared/lib/isEqual";
import type { ChatDatabase } from "./database";
import type { EventContext } from "./eventContext";
import { getMessages } from "./readMessages";
import { changesForLast, isFromPush } from "./roomRepository";
import { newRoom } from "./roomSync";

/**
 * A message may arrive before its room is stored. Until the client reports the room, it counts as a group, so that nothing is
 * done to a group that is only meant for chats of two, such as ending it.
 */
const placeholderFor = (id: string) => newRoom({ id, name: id, isGroup: true, avatar: "", topic: "", syncedAt: 0 });

/**
 * Copies the newest stored messages into the rows of their rooms: those in `changed`, and those without a last message.
 * `change` returns further changes of the row. All rooms are read and written together.
 */
export async function refreshLastMessages(
  db: ChatDatabase,
  roomIds: readonly string[],
  changed: ReadonlySet<string>,
  change: (room: LocalRoom, newest: LocalMessage) => Promise<Partial<LocalRoom> | undefined> = async () => undefined,
): Promise<void> {
  const stored = await db.rooms.bulkGet([...roomIds]);
  const update = async (roomId: string, row?: LocalRoom) => {
    const room = row ?? placeholderFor(roomId);
    const [newest] = changed.has(roomId) || !room.lastMessagePreview ? await getMessages(db, roomId, 1) : [];
    const last = newest && changesForLast(room, newest, isFromPush(room));
    const rest = newest && changed.has(roomId) ? await change(room, newest) : undefined;
    const shown = { ...room, ...last, ...rest };
    return row && isEqual(row, shown) ? [] : [shown];
  };
  await db.rooms.bulkPut((await Promise.all(roomIds.map((roomId, i) => update(roomId, stored[i])))).flat());
}

export async function ensureRoomExists({ db }: EventContext, roomId: string): Promise<void> {
  if (!(await db.rooms.get(roomId))) await db.rooms.put(placeholderFor(roomId));
}
