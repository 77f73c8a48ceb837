/** Own edits and deletions show at once. When the home server never gets them, the message shows again what others see. */
import { Dexie } from "dexie";
import type { ChatDatabase, MessageRepository, PendingOp } from "#entities/chat/db/index";
import type { LocalMessage } from "#entities/chat/types";

type EditOp = Extract<PendingOp, { type: "edit_message" }>;

const QUOTE_LENGTH = 100;

export async function undoEdit(db: ChatDatabase, messages: MessageRepository, op: EditOp): Promise<void> {
  const { eventId, newContent, previous } = op.payload;
  if (!previous) return;
  await db.changeMessages(async () => {
    const message = await findMessage(messages, eventId);
    if (message?.content === newContent) {
      await db.messages.update(message.localId!, previous);
      await showInRoomList(db, messages, { ...message, ...previous });
    }
    // A later edit that fails too must not bring this one back.
    const later = db.pendingOps
      .where("[roomId+createdAt]")
      .between([op.roomId, op.createdAt], [op.roomId, Dexie.maxKey]);
    await later.modify((row) => {
      if (row.type === "edit_message" && row.id! > op.id! && row.payload.eventId === eventId)
        row.payload.previous = previous;
    });
  });
}

export async function undoDeletion(db: ChatDatabase, messages: MessageRepository, eventId: string): Promise<void> {
  await db.changeMessages(async () => {
    const message = await findMessage(messages, eventId);
    if (!message?.softDeleted) return;
    await db.messages.update(message.localId!, { softDeleted: false, deletedAt: undefined });
    await showInRoomList(db, messages, message);
    const { senderId, type, roomId, timestamp } = message;
    const quote = { id: eventId, senderId, type, content: message.content.slice(0, QUOTE_LENGTH) };
    await db.messages
      .where("[roomId+timestamp]")
      .between([roomId, timestamp], [roomId, Dexie.maxKey])
      .modify((row) => {
        if (row.replyTo?.id !== eventId) return false;
        row.replyTo = quote;
      });
  });
}

const findMessage = async (messages: MessageRepository, id: string) =>
  (await messages.getByEventId(id)) ?? (await messages.getByClientId(id));

async function showInRoomList(db: ChatDatabase, messages: MessageRepository, message: LocalMessage): Promise<void> {
  const { type, content, transferInfo, fileInfo } = message;
  const room = await db.rooms.get(message.roomId);
  if (room?.lastMessageEventId !== message.eventId) return;
  const preview = messages.getPreviewText(type, content, transferInfo?.amount, fileInfo);
  await db.rooms.update(room.id, { lastMessagePreview: preview.slice(0, 200), lastMessageType: type });
}
