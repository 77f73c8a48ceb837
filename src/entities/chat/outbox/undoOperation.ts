/** Own changes of messages are shown at once. If the home server refuses one, this restores what others see. */
import { Dexie } from "dexie";
import { refreshLast, type PendingOp } from "#entities/chat/db/index";
import { quoteOf } from "#entities/chat/messages/index";
import type { TextKey } from "#shared/i18n/index";
import type { OutboxData } from "./operationQueue";
import { undoReaction, undoReactionRemoval } from "./reactions";
import { undoPollEnd, undoVote } from "./votes";

/** Returns the error text for the user. Undefined for operations that are not undone, since their text is kept for a retry. */
export async function undoOperation(outbox: OutboxData, op: PendingOp): Promise<TextKey | undefined> {
  switch (op.type) {
    case "delete_message":
      await undoDeletion(outbox, op.payload.eventId);
      return "bugReport.ctx.deleteMessage";
    case "send_reaction":
      await undoReaction(outbox, op);
      return "reaction.failed";
    case "remove_reaction":
      await undoReactionRemoval(outbox, op);
      return "reaction.failed";
    case "vote_poll":
      await undoVote(outbox, op);
      return "poll.voteFailed";
    case "end_poll":
      await undoPollEnd(outbox, op);
      return "bugReport.ctx.endPoll";
    default:
      return undefined;
  }
}

async function undoDeletion(outbox: OutboxData, eventId: string): Promise<void> {
  const { db, messages } = outbox;
  await db.changeMessages(async () => {
    const message = await messages.getById(eventId);
    if (!message?.softDeleted || message.deleted) return;
    await db.messages.update(message.localId!, { softDeleted: false, deletedAt: undefined });
    await refreshLast(db, message.localId!);
    const { roomId, timestamp } = message;
    const quote = quoteOf({ ...message, id: eventId, deleted: false });
    await db.messages
      .where("[roomId+timestamp]")
      .between([roomId, timestamp], [roomId, Dexie.maxKey])
      .modify((row) => {
        if (row.replyTo?.id !== eventId) return false;
        row.replyTo = quote;
      });
  });
}
