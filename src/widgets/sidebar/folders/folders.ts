/** Which rooms stand in which folder of the room list. */
import type { DisplayRoom } from "#entities/chat/types";
import type { Channel } from "#entities/platform/channels/index";

/** Of conversations; beside them stand the channels. */
export type RoomFolder = "all" | "personal" | "groups" | "invites";
export type Folder = RoomFolder | "channels";

/** A room without messages, times and name is not worth a row. */
const isListable = ({ lastMessage, updatedAt, name }: DisplayRoom) =>
  !!lastMessage || updatedAt > 0 || !["", "-"].includes(name.trim());

const isIn: Record<RoomFolder, (room: DisplayRoom) => boolean> = {
  all: isListable,
  personal: (room) => room.membership !== "invite" && !room.isGroup && isListable(room),
  groups: (room) => room.membership !== "invite" && room.isGroup && isListable(room),
  invites: (room) => room.membership === "invite",
};

export const roomsIn = (folder: RoomFolder, rooms: DisplayRoom[]): DisplayRoom[] => rooms.filter(isIn[folder]);

const roomTime = ({ lastMessage, updatedAt }: DisplayRoom) => lastMessage?.timestamp || updatedAt;
const channelTime = ({ lastContent }: Channel) => (lastContent?.time ?? 0) * 1000;

/** Rooms in their given order, with the channels between them by time. */
export function withChannels(rooms: DisplayRoom[], channels: Channel[]): (DisplayRoom | Channel)[] {
  const waiting = channels.toSorted((a, b) => channelTime(a) - channelTime(b));
  const rows: (DisplayRoom | Channel)[] = [];
  for (const room of rooms) {
    while (waiting.length && channelTime(waiting.at(-1)!) > roomTime(room)) rows.push(waiting.pop()!);
    rows.push(room);
  }
  return [...rows, ...waiting.toReversed()];
}
