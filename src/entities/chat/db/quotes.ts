/** Updates the quotes in stored replies. */
import { Dexie } from "dexie";
import type { LocalMessage, ReplyQuote } from "#entities/chat/types";
import type { ChatDatabase } from "./database";
import { emptiedQuote, isDeletedMessage } from "./displayMessage";
import { readNewestFirst } from "./messageSearch";
import { getByEventId, getOfAnyRoom, inRoom } from "./readMessages";
import { updateByEventId } from "./updateMessages";

/** The number of messages searched for quotes at once. The rest is searched in the background. */
const QUOTE_WINDOW = 200;

/** A deleted message whose later quotes are not emptied yet. It is stored in `syncState`, to continue after a reload. */
type PendingSearch = Pick<LocalMessage, "roomId" | "timestamp"> & { eventId: string };
const KEY_PREFIX = "quoted:";

/** Databases in which `emptyLaterQuotes` is running. */
const running = new WeakSet<ChatDatabase>();

/** Empties quotes in messages that are about to be stored, if the quoted message has been deleted. */
export async function emptyQuotesOfDeleted(db: ChatDatabase, messages: readonly LocalMessage[]): Promise<void> {
  const replies = messages.filter(({ replyTo }) => replyTo?.content);
  const quotedIds = replies.map(({ replyTo }) => replyTo!.id);
  const quoted = await getOfAnyRoom(db, quotedIds);
  const deleted = new Set(quoted.filter(isDeletedMessage).map(({ eventId }) => eventId));
  for (const message of replies) if (deleted.has(message.replyTo!.id)) message.replyTo = emptiedQuote(message.replyTo!);
}

/**
 * Empties the quotes of a deleted message. Only later messages of its room can have them. Most follow soon, and the rest, which
 * may be years of messages, is searched in the background.
 */
export async function markReplyDeleted(db: ChatDatabase, eventId: string, roomId: string): Promise<void> {
  const message = await getByEventId(db, eventId);
  const near = message ? inRoom(db, roomId, { after: message.timestamp - 1 }) : inRoom(db, roomId).reverse();
  const rows = await near.limit(QUOTE_WINDOW).toArray();
  await emptyQuotes(db, new Set([eventId]), rows);
  if (!message || rows.length < QUOTE_WINDOW) return;
  const value: PendingSearch = { eventId, roomId, timestamp: message.timestamp };
  await db.syncState.put({ key: KEY_PREFIX + eventId, value }); // the next start continues if the page is closed
  Dexie.ignoreTransaction(() => emptyLaterQuotes(db)).catch((error: unknown) =>
    console.warn("[local-db] quotes of a deleted message not emptied:", error),
  );
}

async function readPendingSearches(db: ChatDatabase): Promise<PendingSearch[]> {
  const rows = await db.syncState.where("key").startsWith(KEY_PREFIX).toArray();
  return rows.map(({ value }) => value as PendingSearch);
}

/** Searches each room once for all messages deleted there. Also continues searches that a reload has interrupted. */
export async function emptyLaterQuotes(db: ChatDatabase): Promise<void> {
  if (running.has(db)) return;
  running.add(db);
  try {
    for (;;) {
      const deleted = await readPendingSearches(db);
      if (!deleted.length) return;
      const [{ roomId }] = deleted;
      const sameRoom = deleted.filter((message) => message.roomId === roomId);
      const ids = new Set(sameRoom.map(({ eventId }) => eventId));
      const oldest = Math.min(...sameRoom.map(({ timestamp }) => timestamp));
      for await (const rows of readNewestFirst(db, roomId, oldest - 1)) await emptyQuotes(db, ids, rows);
      await db.syncState.bulkDelete([...ids].map((id) => KEY_PREFIX + id));
    }
  } finally {
    running.delete(db);
  }
}

async function emptyQuotes(
  db: ChatDatabase,
  deletedIds: ReadonlySet<string>,
  rows: readonly LocalMessage[],
): Promise<void> {
  for (const { localId, replyTo } of rows)
    if (replyTo && deletedIds.has(replyTo.id) && !replyTo.deleted)
      await db.messages.update(localId!, { replyTo: emptiedQuote(replyTo) });
}

/** Fills quotes that were stored before the quoted message was known. Returns how many. */
export async function patchUnresolvedReplies(
  db: ChatDatabase,
  patches: readonly { eventId: string; replyTo: ReplyQuote }[],
): Promise<number> {
  if (!patches.length) return 0;
  return db.changeMessages(async () => {
    let patched = 0;
    for (const { eventId, replyTo } of patches) {
      patched += await updateByEventId(db, eventId, (row) => {
        if (!row.replyTo || row.replyTo.deleted || row.replyTo.senderId || row.replyTo.content) return false;
        const { senderId, content, type, deleted } = replyTo;
        row.replyTo = { ...row.replyTo, senderId, content, type, ...(deleted && { deleted }) };
      });
    }
    return patched;
  });
}
