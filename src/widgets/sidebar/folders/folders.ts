/** Which rooms stand in which folder of the room list. */
import type { DisplayRoom } from "#entities/chat/types";

export type Folder = "all" | "personal" | "groups" | "invites";

/** A room without messages, times and name is not worth a row. */
const isListable = ({ lastMessage, updatedAt, name }: DisplayRoom) =>
  !!lastMessage || updatedAt > 0 || !["", "-"].includes(name.trim());

const isIn: Record<Folder, (room: DisplayRoom) => boolean> = {
  all: isListable,
  personal: (room) => room.membership !== "invite" && !room.isGroup && isListable(room),
  groups: (room) => room.membership !== "invite" && room.isGroup && isListable(room),
  invites: (room) => room.membership === "invite",
};

export const roomsIn = (folder: Folder, rooms: DisplayRoom[]): DisplayRoom[] => rooms.filter(isIn[folder]);
