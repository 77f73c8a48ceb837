/** The quotes in stored answers. */
import { Dexie } from "dexie";
import type { LocalMessage, ReplyQuote } from "#entities/chat/types";
import type { ChatDatabase } from "./database";
import { emptiedQuote, isDeletedMessage } from "./displayMessage";
import { readNewestFirst } from "./messageSearch";
import { getByEventId, getOfAnyRoom, inRoom } from "./readMessages";
import { updateByEventId } from "./updateMessages";

/** In so many messages quotes of a deleted one are looked for at once. */
const QUOTE_WINDOW = 200;

/** A deleted message whose quotes are still to be looked for, as it is noted under its event id. */
type StillQuoted = Pick<LocalMessage, "roomId" | "timestamp"> & { eventId: string };
const STILL_QUOTED = "quoted:";

/** Databases in which `emptyLaterQuotes` is at work. */
const emptying = new WeakSet<ChatDatabase>();

/** What a new message quotes may have been deleted since the quote was made. */
export async function emptyQuotesOfDeleted(db: ChatDatabase, messages: readonly LocalMessage[]): Promise<void> {
  const replies = messages.filter(({ replyTo }) => replyTo?.content);
  const quoted = await getOfAnyRoom(
    db,
    replies.map(({ replyTo }) => replyTo!.id),
  );
  const deleted = new Set(quoted.filter(isDeletedMessage).map(({ eventId }) => eventId));
  for (const message of replies) if (deleted.has(message.replyTo!.id)) message.replyTo = emptiedQuote(message.replyTo!);
}

/**
 * Empties the quotes of a deleted message; they can only stand in its room, after it. Most follow soon. Years of messages may
 * come after those, and nobody shall wait until they are looked through.
 */
export async function markReplyDeleted(db: ChatDatabase, eventId: string, roomId: string): Promise<void> {
  const message = await getByEventId(db, eventId);
  const near = message ? inRoom(db, roomId, { after: message.timestamp - 1 }) : inRoom(db, roomId).reverse();
  const rows = await near.limit(QUOTE_WINDOW).toArray();
  await emptyQuotes(db, new Set([eventId]), rows);
  if (!message || rows.length < QUOTE_WINDOW) return;
  const value: StillQuoted = { eventId, roomId, timestamp: message.timestamp };
  await db.syncState.put({ key: STILL_QUOTED + eventId, value }); // the page may be closed meanwhile
  Dexie.ignoreTransaction(() => emptyLaterQuotes(db)).catch((error: unknown) =>
    console.warn("[local-db] quotes of a deleted message not emptied:", error),
  );
}

async function getStillQuoted(db: ChatDatabase): Promise<StillQuoted[]> {
  const noted = await db.syncState.where("key").startsWith(STILL_QUOTED).toArray();
  return noted.map(({ value }) => value as StillQuoted);
}

/** One walk through a room serves all that was deleted there. Goes on also with what the page was closed over. */
export async function emptyLaterQuotes(db: ChatDatabase): Promise<void> {
  if (emptying.has(db)) return;
  emptying.add(db);
  try {
    for (let deleted; (deleted = await getStillQuoted(db)).length;) {
      const [{ roomId }] = deleted;
      const here = deleted.filter((message) => message.roomId === roomId);
      const ids = new Set(here.map(({ eventId }) => eventId));
      const oldest = Math.min(...here.map(({ timestamp }) => timestamp));
      for await (const rows of readNewestFirst(db, roomId, oldest - 1)) await emptyQuotes(db, ids, rows);
      await db.syncState.bulkDelete([...ids].map((id) => STILL_QUOTED + id));
    }
  } finally {
    emptying.delete(db);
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

/** Fills the quotes whose message was not known when they were stored. Returns how many. */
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
