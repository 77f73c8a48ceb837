/** Own edits: shown at once, and undone when the home server never gets them. */
import { isDeletedMessage, previewAfterEdit, refreshLast, type OperationOf } from "#entities/chat/db/index";
import type { LocalMessage } from "#entities/chat/types";
import type { OutboxData } from "./operationQueue";

/** `id`: event id, or client id while the message is not sent. False when it was deleted meanwhile. */
export async function submitEdit(outbox: OutboxData, id: string, newContent: string): Promise<boolean> {
  const { db, messages, queue } = outbox;
  return db.changeMessages(async () => {
    const message = await messages.getById(id);
    if (!message || isDeletedMessage(message)) return false;
    const { content, edited, version, roomId } = message;
    const linkPreview = previewAfterEdit(message.linkPreview, newContent);
    await change(outbox, message, { content: newContent, edited: true, version: version + 1, linkPreview });
    const payload = { eventId: id, newContent, previous: { content, edited } };
    await queue.add(roomId, { type: "edit_message", payload });
    return true;
  });
}

export async function undoEdit(outbox: OutboxData, op: OperationOf<"edit_message">): Promise<void> {
  const { eventId, newContent, previous } = op.payload;
  const { db, messages, queue } = outbox;
  if (!previous) return;
  await db.changeMessages(async () => {
    const message = await messages.getById(eventId);
    if (message?.content === newContent) await change(outbox, message, previous);
    // A later edit that fails too must not bring this one back.
    for (const { id, payload } of await queue.waiting(op.roomId, "edit_message"))
      if (payload.eventId === eventId) await db.pendingOps.update(id!, { payload: { ...payload, previous } });
  });
}

async function change(outbox: OutboxData, message: LocalMessage, changes: Partial<LocalMessage>): Promise<void> {
  await outbox.db.messages.update(message.localId!, changes);
  await refreshLast(outbox.db, message.localId!);
}
