import { textOf } from "#entities/chat/messages/index";
import { useChatStore } from "#entities/chat/store/index";
import type { DisplayMessage } from "#entities/chat/types";

/** Changes the text of a message, which may still be unsent. Resolves to false if it was deleted in the meantime. */
export async function editText(message: DisplayMessage, text: string): Promise<boolean> {
  const { roomId, id } = message;
  const chat = useChatStore();
  const changed = text.trim();
  if (!changed || changed === textOf(message)) return true;
  const isStored = await chat.getDbKit().own.run("edit", id, changed);
  void chat.updatePinned(roomId, id);
  return isStored ?? true; // undefined: another page has carried it out
}

/** Adds the reaction, or removes it if it is there. Each person has one per message, so a new one replaces it. */
export async function react({ id }: DisplayMessage, emoji: string): Promise<void> {
  await useChatStore().getDbKit().own.run("react", id, emoji);
}

/** Sends a failed message again. Resolves to false if the data to send is no longer stored. */
export async function retry({ _key, id }: DisplayMessage): Promise<boolean> {
  return await useChatStore()
    .getDbKit()
    .outbox.retryMessage(_key ?? id);
}

/** Messages that are not sent yet are also removed from the outbox. */
export async function removeMessages(
  messages: readonly Pick<DisplayMessage, "roomId" | "id">[],
  forEveryone: boolean,
): Promise<void> {
  const chat = useChatStore();
  const ids = messages.map(({ roomId, id }) => ({ roomId, id }));
  await chat.getDbKit().own.run("remove", ids, forEveryone);
  for (const { roomId, id } of messages) void chat.updatePinned(roomId, id);
}

/** Removes a message that is being sent, and stops the upload of its file. */
export async function cancel(message: DisplayMessage): Promise<void> {
  const { outbox } = useChatStore().getDbKit();
  await removeMessages([message], true);
  await outbox.cancelMediaUpload(message._key ?? message.id);
}
