/** Goes back through a room's whole history, for views that look for something in it. */
import type { LocalMessage } from "#entities/chat/types";
import type { ChatState } from "../state";
import { loadOlder } from "./historyPages";

const STORED_PAGE = 300;
const SERVER_PAGE = 100;

/**
 * Returns the messages before a time, and the time to continue from. They come from the database. Where it has no more, it gets
 * a page from the server, and `rows` is empty. Undefined at the beginning of the room; throws if the server can't be reached.
 */
export async function readOlderMessages(
  state: ChatState,
  roomId: string,
  before = Infinity,
): Promise<{ rows: LocalMessage[]; before: number } | undefined> {
  const kit = state.chatDbKitRef.value;
  if (!kit) return undefined;
  const { after } = await kit.history.rangeAround(roomId, before);
  const rows = await kit.messages.getMessages(roomId, STORED_PAGE, before, after);
  if (!rows.length) return (await loadOlder(state, roomId, SERVER_PAGE, before)) ? { rows, before } : undefined;
  // the page may have ended between messages of the same time
  const oldest = rows[0].timestamp;
  const sameTime = await kit.messages.getMessagesBetween(roomId, oldest, oldest, STORED_PAGE);
  return { rows: [...sameTime, ...rows.filter(({ timestamp }) => timestamp > oldest)], before: oldest };
}
