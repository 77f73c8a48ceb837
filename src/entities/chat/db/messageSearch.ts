/** Reading stored messages for a search: the newest first, in pages so small that nobody who types is held up. */
import { Dexie } from "dexie";
import { searchText, type ResolveName } from "#entities/chat/messages/index";
import type { DisplayMessage, LocalMessage } from "#entities/chat/types";
import { fold } from "#shared/lib/text/format";
import type { ChatDatabase } from "./database";
import { localToMessages } from "./displayMessage";

const FIRST_PAGE = 25;
const PAGE = 200;

/** The messages of a room that are newer than a time. */
export async function* readNewestFirst(db: ChatDatabase, roomId: string, after = 0): AsyncGenerator<LocalMessage[]> {
  let before: unknown = Dexie.maxKey;
  const from = (time: unknown, isIncluded = false) =>
    db.messages.where("[roomId+timestamp]").between([roomId, time], [roomId, before], isIncluded, false);
  // most chats are short, and there may be a thousand of them: one question each
  const few = await from(after).limit(FIRST_PAGE).toArray();
  if (few.length < FIRST_PAGE) {
    if (few.length) yield few.reverse();
    return;
  }
  for (let size = FIRST_PAGE; ; size = Math.min(2 * size, PAGE)) {
    // backwards the browser hands out row by row; from a known time on it gives all at once, which is far faster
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
  /** Nothing in it is newer. */
  lastMessageAt: number;
  /** What is not newer is being deleted. */
  clearedAt?: number;
}

interface SearchOptions {
  rooms: readonly SearchedRoom[];
  resolveName?: ResolveName;
  signal?: AbortSignal;
}

export const MIN_QUERY_LENGTH = 2;
const MAX_RESULTS = 20;

/** The newest messages of all these rooms that hold a text. Gives the list anew whenever it has found more. */
export async function* searchMessages(
  { db }: { db: ChatDatabase },
  query: string,
  { rooms, resolveName, signal }: SearchOptions,
): AsyncGenerator<DisplayMessage[]> {
  const wanted = fold(query.trim());
  if (wanted.length < MIN_QUERY_LENGTH) return;
  let found: DisplayMessage[] = [];
  /** What is older has no place in the list any more. */
  const bound = () => (found.length < MAX_RESULTS ? 0 : found.at(-1)!.timestamp);
  for (const { id, lastMessageAt, clearedAt = 0 } of [...rooms].sort((a, b) => b.lastMessageAt - a.lastMessageAt)) {
    if (lastMessageAt <= bound()) return;
    for await (const rows of readNewestFirst(db, id, Math.max(bound(), clearedAt))) {
      if (signal?.aborted) return;
      const hits = localToMessages(rows).filter((row) => fold(searchText(row, resolveName)).includes(wanted));
      if (hits.length) {
        found = [...found, ...hits].sort((a, b) => b.timestamp - a.timestamp).slice(0, MAX_RESULTS);
        yield found;
      }
      if (rows.at(-1)!.timestamp <= bound()) break;
    }
  }
}
