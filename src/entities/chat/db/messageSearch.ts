/** Searches stored messages, the newest first. They are read in small pages, so that typing is not delayed. */
import { Dexie } from "dexie";
import { searchText, type ResolveName } from "#entities/chat/messages/index";
import type { DisplayMessage, LocalMessage } from "#entities/chat/types";
import { fold } from "#shared/lib/text/format";
import type { ChatDatabase } from "./database";
import { localToMessages } from "./displayMessage";

const FIRST_PAGE_SIZE = 25;
const MAX_PAGE_SIZE = 200;

/** Yields the messages of a room that are newer than a time, page by page. */
export async function* readNewestFirst(db: ChatDatabase, roomId: string, after = 0): AsyncGenerator<LocalMessage[]> {
  let before: unknown = Dexie.maxKey;
  const from = (time: unknown, isIncluded = false) =>
    db.messages.where("[roomId+timestamp]").between([roomId, time], [roomId, before], isIncluded, false);
  // there may be a thousand chats, most of them short: those take only one request
  const few = await from(after).limit(FIRST_PAGE_SIZE).toArray();
  if (few.length < FIRST_PAGE_SIZE) {
    if (few.length) yield few.reverse();
    return;
  }
  for (let size = FIRST_PAGE_SIZE; ; size = Math.min(2 * size, MAX_PAGE_SIZE)) {
    // Browsers return rows one by one in descending order, and all at once in ascending order, which is far faster.
    // So this first looks for the oldest time of the page.
    const [oldest] = (await from(after)
      .reverse()
      .offset(size - 1)
      .limit(1)
      .keys()) as unknown as [string, number][];
    const rows = await (oldest ? from(oldest[1], true) : from(after)).toArray();
    if (rows.length) yield rows.reverse();
    if (!oldest) return;
    before = oldest[1];
  }
}

interface SearchedRoom {
  id: string;
  /** The time of its newest message. */
  lastMessageAt: number;
  /** Messages up to this time are ignored: they are being deleted. */
  clearedAt?: number;
}

interface SearchOptions {
  rooms: readonly SearchedRoom[];
  resolveName?: ResolveName;
  signal?: AbortSignal;
}

export const MIN_QUERY_LENGTH = 2;
const MAX_RESULTS = 20;

/** Finds the newest messages that contain a text. Yields the whole list again whenever there are more. */
export async function* searchMessages(
  { db }: { db: ChatDatabase },
  query: string,
  { rooms, resolveName, signal }: SearchOptions,
): AsyncGenerator<DisplayMessage[]> {
  const wanted = fold(query.trim());
  if (wanted.length < MIN_QUERY_LENGTH) return;
  let found: DisplayMessage[] = [];
  /** Once the list is full, older messages are not searched. */
  const oldestWanted = () => (found.length < MAX_RESULTS ? 0 : found.at(-1)!.timestamp);
  for (const { id, lastMessageAt, clearedAt = 0 } of [...rooms].sort((a, b) => b.lastMessageAt - a.lastMessageAt)) {
    if (lastMessageAt <= oldestWanted()) return;
    for await (const rows of readNewestFirst(db, id, Math.max(oldestWanted(), clearedAt))) {
      if (signal?.aborted) return;
      const hits = localToMessages(rows).filter((row) => fold(searchText(row, resolveName)).includes(wanted));
      if (hits.length) {
        found = [...found, ...hits].sort((a, b) => b.timestamp - a.timestamp).slice(0, MAX_RESULTS);
        yield found;
      }
      if (rows.at(-1)!.timestamp <= oldestWanted()) break;
    }
  }
}
