/**
 * What a person does with messages. Room or message are arguments, never "the open room". Each shows its effect at once and
 * leaves the sending to the outbox.
 */
import { useChatStore } from "#entities/chat/store/index";
import type { DisplayMessage } from "#entities/chat/types";

const kit = () => useChatStore().getDbKit();

/** False: nothing was stored, so the text stays where it was typed. */
export async function sendText(roomId: string, content: string, replyTo?: DisplayMessage): Promise<boolean> {
  const { address, syncEngine } = kit();
  const { id = "", senderId = "", type = "text" } = replyTo ?? {};
  const quote = replyTo && { replyTo: { id, senderId, type, content: replyTo.content } };
  const payload = { content, ...(replyTo && { replyToEventId: id }) };
  await syncEngine.submit({ roomId, senderId: address, content, ...quote }, "send_message", payload);
  return true;
}

export const editText = ({ roomId, id }: DisplayMessage, text: string) => kit().syncEngine.submitEdit(roomId, id, text);

/** False: nothing is left to send it with. */
export const retry = ({ _key, id }: DisplayMessage) => kit().syncEngine.retryMessage(_key ?? id);

export async function ask(roomId: string, question: string, options: string[]): Promise<void> {
  const { address, syncEngine } = kit();
  const pollInfo = { question, options: options.map((text, i) => ({ id: `opt-${i}`, text })), votes: {} };
  const message = { roomId, senderId: address, type: "poll", content: question, pollInfo } as const;
  await syncEngine.submit(message, "send_poll", { question, options });
}

export const vote = ({ roomId, id }: DisplayMessage, optionId: string) =>
  kit().syncEngine.enqueue("vote_poll", roomId, { pollEventId: id, optionId });
