/**
 * The access to the table `messages`: windows of a timeline (`MessageReader`), own messages on their way out
 * (`OwnMessages`), what the server delivers (`ServerMessages`), and here what happens to messages afterwards.
 */
import { Dexie } from "dexie";
import { saying } from "#entities/chat/messages/index";
import type { FileInfo, LocalMessage, PollInfo, Reactions, ReplyQuote } from "#entities/chat/types";
import { emptiedQuote, isDeletedMessage } from "./displayMessage";
import { previewAfterEdit } from "./linkPreviews";
import { deleteMessagesOf } from "./messageRemoval";
import { readNewestFirst } from "./messageSearch";
import { ServerMessages } from "./serverMessages";

/** In so many messages quotes of a deleted one are looked for at once. */
const QUOTE_WINDOW = 200;

/** A deleted message whose quotes are still to be looked for, as it is noted under its event id. */
type StillQuoted = Pick<LocalMessage, "roomId" | "timestamp"> & { eventId: string };
const STILL_QUOTED = "quoted:";

const isSame = (a: unknown, b: unknown) => JSON.stringify(a) === JSON.stringify(b);

export interface Edit {
  /** Its row, which changes with it. */
  message: LocalMessage;
  newContent: string;
  editTs?: number;
}

function applyEdit({ message, newContent, editTs }: Edit): boolean {
  const { lastEditTs = 0, untoldEdits = [], typedAt = 0 } = message;
  if (isDeletedMessage(message) || (editTs && editTs < lastEditTs)) return false;
  if (editTs === lastEditTs && newContent === message.content) return false;
  if (editTs) message.lastEditTs = editTs;
  const place = untoldEdits.indexOf(newContent);
  const isNewest = place < 0 && !(editTs && editTs <= Math.max(typedAt, lastEditTs)); // the last one may be told of again
  message.untoldEdits = isNewest ? [] : untoldEdits.slice(place + 1);
  if (message.untoldEdits.length) return true;
  delete message.untoldEdits;
  Object.assign(message, saying(newContent, message));
  message.linkPreview = previewAfterEdit(message.linkPreview, newContent);
  message.edited = true;
  delete message.editFailed;
  message.version++;
  message.decryptionStatus = "ok";
  delete message.encryptedBody;
  return true;
}

export class MessageRepository extends ServerMessages {
  private isEmptying = false;

  private async modify(eventId: string, change: (row: LocalMessage) => boolean | void): Promise<number> {
    let changed = 0;
    await this.db.messages
      .where("eventId")
      .equals(eventId)
      .modify((row) => {
        if (change(row) === false) return false;
        changed++;
      });
    return changed;
  }

  /**
   * Applies edits to their messages, each unless the message is deleted or shows a newer one. A text counts as readable from
   * then on, whether or not the first one could be decrypted. Returns the messages that have changed.
   */
  async edit(edits: readonly Edit[]): Promise<LocalMessage[]> {
    const changed = [...new Set(edits.filter(applyEdit).map(({ message }) => message))];
    await this.db.messages.bulkPut(changed);
    return changed;
  }

  /**
   * Empties the quotes of a deleted message; they can only stand in its room, after it. Most follow soon. Years of messages may
   * come after those, and nobody shall wait until they are looked through.
   */
  async markReplyDeleted(eventId: string, roomId: string): Promise<void> {
    const message = await this.getByEventId(eventId);
    const near = message ? this.inRoom(roomId, { after: message.timestamp - 1 }) : this.inRoom(roomId).reverse();
    const rows = await near.limit(QUOTE_WINDOW).toArray();
    await this.emptyQuotes(new Set([eventId]), rows);
    if (!message || rows.length < QUOTE_WINDOW) return;
    const value: StillQuoted = { eventId, roomId, timestamp: message.timestamp };
    await this.db.syncState.put({ key: STILL_QUOTED + eventId, value }); // the page may be closed meanwhile
    Dexie.ignoreTransaction(() => this.emptyLaterQuotes()).catch((error: unknown) =>
      console.warn("[local-db] quotes of a deleted message not emptied:", error),
    );
  }

  private async getStillQuoted(): Promise<StillQuoted[]> {
    const noted = await this.db.syncState.where("key").startsWith(STILL_QUOTED).toArray();
    return noted.map(({ value }) => value as StillQuoted);
  }

  /** One walk through a room serves all that was deleted there. Goes on also with what the page was closed over. */
  async emptyLaterQuotes(): Promise<void> {
    if (this.isEmptying) return;
    this.isEmptying = true;
    try {
      for (let deleted; (deleted = await this.getStillQuoted()).length;) {
        const [{ roomId }] = deleted;
        const here = deleted.filter((message) => message.roomId === roomId);
        const ids = new Set(here.map(({ eventId }) => eventId));
        const oldest = Math.min(...here.map(({ timestamp }) => timestamp));
        for await (const rows of readNewestFirst(this.db, roomId, oldest - 1)) await this.emptyQuotes(ids, rows);
        await this.db.syncState.bulkDelete([...ids].map((id) => STILL_QUOTED + id));
      }
    } finally {
      this.isEmptying = false;
    }
  }

  private async emptyQuotes(deletedIds: ReadonlySet<string>, rows: readonly LocalMessage[]): Promise<void> {
    for (const { localId, replyTo } of rows)
      if (replyTo && deletedIds.has(replyTo.id) && !replyTo.deleted)
        await this.db.messages.update(localId!, { replyTo: emptiedQuote(replyTo) });
  }

  /** Fills the quotes whose message was not known when they were stored. Returns how many. */
  async patchUnresolvedReplies(patches: readonly { eventId: string; replyTo: ReplyQuote }[]): Promise<number> {
    if (!patches.length) return 0;
    return this.db.changeMessages(async () => {
      let patched = 0;
      for (const { eventId, replyTo } of patches) {
        patched += await this.modify(eventId, (row) => {
          if (!row.replyTo || row.replyTo.deleted || row.replyTo.senderId || row.replyTo.content) return false;
          const { senderId, content, type, deleted } = replyTo;
          row.replyTo = { ...row.replyTo, senderId, content, type, ...(deleted && { deleted }) };
        });
      }
      return patched;
    });
  }

  /** Equal reactions are not written again. */
  async changeReactions(eventId: string, change: (reactions: Reactions) => Reactions): Promise<void> {
    await this.modify(eventId, (row) => {
      const reactions = change(row.reactions ?? {});
      if (isSame(row.reactions ?? {}, reactions)) return false;
      row.reactions = reactions;
    });
  }

  /** Replaces the reactions, also by none. */
  async updateReactions(eventId: string, reactions: Reactions): Promise<void> {
    await this.changeReactions(eventId, () => reactions);
  }

  async updateFileInfo(eventId: string, fileInfo: FileInfo): Promise<void> {
    await this.modify(eventId, (row) => {
      row.fileInfo = fileInfo;
      delete row.localBlobUrl;
    });
  }

  async updatePollInfo(eventId: string, pollInfo: PollInfo): Promise<void> {
    await this.modify(eventId, (row) => void (row.pollInfo = pollInfo));
  }

  /** Puts what the server does not have yet behind a time, in its order. */
  async moveUnsentAfter(roomId: string, ts: number): Promise<void> {
    await this.db.changeMessages(async () => {
      const unsent = (await this.getPendingMessages(roomId)).filter((row) => !row.eventId && row.timestamp <= ts);
      await this.db.messages.bulkPut(unsent.map((row, i) => ({ ...row, timestamp: ts + 1 + i })));
    });
  }

  /** Deletes the room's messages up to and including a time. Returns how many. */
  async purgeBeforeTimestamp(roomId: string, ts: number): Promise<number> {
    return deleteMessagesOf(this.db, roomId, ts);
  }

  /** Goes on with what the page was closed over: a long history takes a while. Returns how many messages. */
  async purgeCleared(): Promise<number> {
    let purged = 0;
    for (const { id, clearedAtTs } of await this.db.rooms.toArray())
      if (clearedAtTs && (await this.hasAny(id, { upTo: clearedAtTs })))
        purged += await this.purgeBeforeTimestamp(id, clearedAtTs);
    return purged;
  }
}
