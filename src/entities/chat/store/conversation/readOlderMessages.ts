/** The way back through a room's whole history, for views that look for something in it. */
import type { LocalMessage } from "#entities/chat/types";
import { rangeAround } from "./storedRanges";
import { loadOlder } from "./historyPages";
import type { ChatState } from "../state";

const STORED_PAGE = 300;
const SERVER_PAGE = 100;

/**
 * One step back from a time: what is stored, and at its end what the home server still has. Gives where the next step goes on
 * (there may be no rows in this one), and nothing at the room's beginning. Throws when the server can't be asked.
 */
export async function readOlderMessages(
  state: ChatState,
  roomId: string,
  before = Infinity,
): Promise<{ rows: LocalMessage[]; before: number } | undefined> {
  const kit = state.chatDbKitRef.value;
  if (!kit) return undefined;
  const { after } = await rangeAround(kit, roomId, before);
  const rows = await kit.messages.getMessages(roomId, STORED_PAGE, before, after);
  if (!rows.length) return (await loadOlder(state, roomId, SERVER_PAGE, before)) ? { rows, before } : undefined;
  const oldest = rows[0].timestamp;
  const alike = await kit.messages.getMessagesBetween(roomId, oldest, oldest, STORED_PAGE);
  return { rows: [...alike, ...rows.filter(({ timestamp }) => timestamp > oldest)], before: oldest };
}
