/** Own edits: shown at once. One that can't be sent keeps its words, and shows as not sent until it is tried again. */
import { isDeletedMessage, previewAfterEdit, refreshLast, type OperationOf } from "#entities/chat/db/index";
import { serverNow } from "#entities/chat/matrix/index";
import { textUpdate } from "#entities/chat/messages/index";
import type { LocalMessage } from "#entities/chat/types";
import type { OutboxData } from "./operationQueue";

/** `id`: event id, or client id while the message is not sent. False when it was deleted meanwhile. */
export async function submitEdit(outbox: OutboxData, id: string, newContent: string): Promise<boolean> {
  const { db, messages, queue } = outbox;
  return db.changeMessages(async () => {
    const message = await messages.getById(id);
    if (!message || isDeletedMessage(message)) return false;
    const linkPreview = previewAfterEdit(message.linkPreview, newContent);
    const waiting = await queue.waiting(message.roomId, "send_message");
    const own = waiting.find(({ clientId }) => clientId === message.clientId);
    if (own && (own.isUnsent || !own.lastAttemptAt)) {
      // nobody has to read the words that were corrected
      await db.pendingOps.update(own.id!, { payload: { ...own.payload, content: newContent } });
      await change(outbox, message, { content: newContent, linkPreview });
      return true;
    }
    const version = message.version + 1;
    const untoldEdits = [...(message.untoldEdits ?? []), newContent];
    const shown = { ...textUpdate(newContent, message), edited: true, version, linkPreview, editFailed: undefined };
    await change(outbox, message, { ...shown, untoldEdits, typedAt: serverNow() });
    await queue.add(message.roomId, { type: "edit_message", payload: { eventId: id, newContent } });
    return true;
  });
}

/** Not once the message is deleted or says something newer, perhaps written on another device: that would be replaced. */
export async function isWanted({ messages }: OutboxData, { payload }: OperationOf<"edit_message">): Promise<boolean> {
  const message = await messages.getById(payload.eventId);
  return !message || message.content === payload.newContent;
}

export async function markEdit(outbox: OutboxData, op: OperationOf<"edit_message">, editFailed?: true): Promise<void> {
  const message = await outbox.messages.getById(op.payload.eventId);
  if (message) await change(outbox, message, { editFailed });
}

async function change(outbox: OutboxData, message: LocalMessage, changes: Partial<LocalMessage>): Promise<void> {
  await outbox.db.messages.update(message.localId!, changes);
  await refreshLast(outbox.db, message.localId!);
}
