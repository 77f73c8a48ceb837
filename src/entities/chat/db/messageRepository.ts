/**
 * The access to the table `messages`: windows of a timeline (`MessageReader`), own messages on their way out
 * (`OwnMessages`), what the server delivers (`ServerMessages`), and here what happens to messages afterwards.
 */
import type { FileInfo, LocalMessage, PollInfo, Reactions, ReplyQuote } from "#entities/chat/types";
import { emptiedQuote, isDeletedMessage } from "./displayMessage";
import { previewAfterEdit } from "./linkPreviews";
import { deleteMessagesOf } from "./messageRemoval";
import { ServerMessages } from "./serverMessages";

/** Where a deleted message is not stored itself, quotes of it are looked for in this many messages. */
const QUOTE_WINDOW = 200;

const isSame = (a: unknown, b: unknown) => JSON.stringify(a) === JSON.stringify(b);

export class MessageRepository extends ServerMessages {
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
   * Applies an edit, unless the message is deleted or shows a newer one. The text counts as readable from then on, whether or
   * not the first one could be decrypted. Returns whether it was applied.
   */
  async editLocal(eventId: string, newContent: string, editTs?: number): Promise<boolean> {
    const count = await this.modify(eventId, (row) => {
      if (isDeletedMessage(row) || (editTs && row.lastEditTs && editTs < row.lastEditTs)) return false;
      if (editTs && editTs === row.lastEditTs && newContent === row.content) return false;
      row.content = newContent;
      row.linkPreview = previewAfterEdit(row.linkPreview, newContent);
      row.edited = true;
      row.version++;
      row.decryptionStatus = "ok";
      delete row.encryptedBody;
      if (editTs) row.lastEditTs = editTs;
    });
    return count > 0;
  }

  /** Empties the quotes of a deleted message; they can only stand in its room, after it. */
  async markReplyDeleted(eventId: string, roomId: string): Promise<void> {
    const message = await this.getByEventId(eventId);
    const candidates = message
      ? await this.inRoom(roomId, { after: message.timestamp - 1 })
          .filter(({ replyTo }) => replyTo?.id === eventId)
          .toArray()
      : await this.inRoom(roomId).reverse().limit(QUOTE_WINDOW).toArray();
    for (const { localId, replyTo } of candidates) {
      if (replyTo?.id !== eventId) continue;
      await this.db.messages.update(localId!, { replyTo: emptiedQuote(replyTo) });
    }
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

  /** Deletes the room's messages up to and including a time. Returns how many. */
  async purgeBeforeTimestamp(roomId: string, ts: number): Promise<number> {
    return deleteMessagesOf(this.db, roomId, ts);
  }
}
