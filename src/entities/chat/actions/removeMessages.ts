import type { DisplayMessage } from "#entities/chat/types";
import { currentKit } from "./engine";

/** What the server does not have yet is not sent any more. */
export async function removeMessages(messages: readonly DisplayMessage[], forEveryone: boolean): Promise<void> {
  const { db, eventWriter, messages: stored, syncEngine } = currentKit();
  await db.changeMessages(async () => {
    for (const { roomId, id } of messages) {
      const eventId = (await stored.getById(id))?.eventId;
      await eventWriter.delete(roomId, id);
      if (forEveryone && eventId) await syncEngine.enqueue("delete_message", roomId, { eventId });
    }
  });
}

/** Takes back a message that is on its way, together with its file. */
export async function cancel(message: DisplayMessage): Promise<void> {
  const { syncEngine } = currentKit();
  await removeMessages([message], true);
  await syncEngine.cancelMediaUpload(message._key ?? message.id);
}
