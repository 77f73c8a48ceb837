/** Own edits are shown at once. If one can't be sent, the new text stays, marked as not sent, and can be retried. */
import { isDeletedMessage, previewAfterEdit, refreshLast, type OperationOf } from "#entities/chat/db/index";
import { serverNow } from "#entities/chat/matrix/index";
import { textUpdate } from "#entities/chat/messages/index";
import type { LocalMessage } from "#entities/chat/types";
import type { OutboxData } from "./operationQueue";

/** `id` is the event id, or the client id of an unsent message. Resolves to false if the message was deleted meanwhile. */
export async function submitEdit(outbox: OutboxData, id: string, newContent: string): Promise<boolean> {
  const { db, messages, queue } = outbox;
  return db.changeMessages(async () => {
    const message = await messages.getById(id);
    if (!message || isDeletedMessage(message)) return false;
    const linkPreview = previewAfterEdit(message.linkPreview, newContent);
    const waiting = await queue.waiting(message.roomId, "send_message");
    const sending = waiting.find(({ clientId }) => clientId === message.clientId);
    if (sending && (sending.isUnsent || !sending.lastAttemptAt)) {
      // the server can't have the message yet, so its text is simply replaced
      await db.pendingOps.update(sending.id!, { payload: { ...sending.payload, content: newContent } });
      await updateMessage(outbox, message, { content: newContent, linkPreview });
      return true;
    }
    const version = message.version + 1;
    const untoldEdits = [...(message.untoldEdits ?? []), newContent];
    const shown = { ...textUpdate(newContent, message), edited: true, version, linkPreview, editFailed: undefined };
    await updateMessage(outbox, message, { ...shown, untoldEdits, typedAt: serverNow() });
    await queue.add(message.roomId, { type: "edit_message", payload: { eventId: id, newContent } });
    return true;
  });
}

/** Whether the message still has the text of the edit. If not, sending it would replace a newer one, maybe from another device. */
export async function isEditCurrent(
  { messages }: OutboxData,
  { payload }: OperationOf<"edit_message">,
): Promise<boolean> {
  const message = await messages.getById(payload.eventId);
  return !message || message.content === payload.newContent;
}

export async function setEditFailed(
  outbox: OutboxData,
  op: OperationOf<"edit_message">,
  hasFailed: boolean,
): Promise<void> {
  const message = await outbox.messages.getById(op.payload.eventId);
  if (message) await updateMessage(outbox, message, { editFailed: hasFailed || undefined });
}

async function updateMessage(outbox: OutboxData, message: LocalMessage, changes: Partial<LocalMessage>): Promise<void> {
  await outbox.db.messages.update(message.localId!, changes);
  await refreshLast(outbox.db, message.localId!);
}
