import { submitPollEnd, submitVote } from "#entities/chat/outbox/index";
import { useChatStore } from "#entities/chat/store/index";
import type { DisplayMessage } from "#entities/chat/types";

export async function ask(roomId: string, question: string, options: readonly string[]): Promise<void> {
  const { address, outbox } = useChatStore().getDbKit();
  const pollInfo = { question, options: options.map((text, i) => ({ id: `opt-${i}`, text })), votes: {} };
  const message = { roomId, senderId: address, type: "poll", content: question, pollInfo } as const;
  await outbox.submit(message, "send_poll", { question, options: [...options] });
}

export async function vote({ id }: DisplayMessage, optionId: string): Promise<void> {
  await submitVote(useChatStore().getDbKit().outbox, id, optionId);
}

export async function endPoll({ id }: DisplayMessage): Promise<void> {
  await submitPollEnd(useChatStore().getDbKit().outbox, id);
}
