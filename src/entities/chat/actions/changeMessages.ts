import { textOf } from "#entities/chat/messages/index";
import { useChatStore } from "#entities/chat/store/index";
import type { DisplayMessage } from "#entities/chat/types";

/** Also for a text that is still on its way. False: it was deleted meanwhile. */
export async function editText(message: DisplayMessage, text: string): Promise<boolean> {
  const { roomId, id } = message;
  const chat = useChatStore();
  const changed = text.trim();
  if (!changed || changed === textOf(message)) return true;
  const isStored = await chat.getDbKit().own.do("edit", id, changed);
  void chat.updatePinned(roomId, id);
  return isStored ?? true;
}

/** Gives the reaction, or takes it back when it is there. Each person has one for a message: another one replaces it. */
export async function react({ id }: DisplayMessage, emoji: string): Promise<void> {
  await useChatStore().getDbKit().own.do("react", id, emoji);
}

/** Sends a failed message again, of whatever kind. False: nothing is left to send it with. */
export async function retry({ _key, id }: DisplayMessage): Promise<boolean> {
  return await useChatStore()
    .getDbKit()
    .outbox.retryMessage(_key ?? id);
}

/** What the server does not have yet is not sent any more. */
export async function removeMessages(
  messages: readonly Pick<DisplayMessage, "roomId" | "id">[],
  forEveryone: boolean,
): Promise<void> {
  const chat = useChatStore();
  const named = messages.map(({ roomId, id }) => ({ roomId, id }));
  await chat.getDbKit().own.do("remove", named, forEveryone);
  for (const { roomId, id } of messages) void chat.updatePinned(roomId, id);
}

/** Takes back a message that is on its way, together with its file. */
export async function cancel(message: DisplayMessage): Promise<void> {
  const { outbox } = useChatStore().getDbKit();
  await removeMessages([message], true);
  await outbox.cancelMediaUpload(message._key ?? message.id);
}
