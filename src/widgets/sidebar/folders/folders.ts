/** Assigns rooms to the folders of the room list. */
import type { DisplayRoom } from "#entities/chat/types";
import type { Channel } from "#entities/platform/channels/index";

/** The folders with rooms. The folder of channels is separate. */
export type RoomFolder = "all" | "personal" | "groups" | "invites";
export type Folder = RoomFolder | "channels";

/** Hides rooms without messages, time and name. */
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

/** Merges the channels into the sorted rooms by time. */
export function withChannels(rooms: DisplayRoom[], channels: Channel[]): (DisplayRoom | Channel)[] {
  const waiting = channels.toSorted((a, b) => channelTime(a) - channelTime(b));
  const rows: (DisplayRoom | Channel)[] = [];
  for (const room of rooms) {
    while (waiting.length && channelTime(waiting.at(-1)!) > roomTime(room)) rows.push(waiting.pop()!);
    rows.push(room);
  }
  return [...rows, ...waiting.toReversed()];
}
