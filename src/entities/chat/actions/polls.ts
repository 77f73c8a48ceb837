import { submitPollEnd, submitVote } from "#entities/chat/outbox/index";
import type { DisplayMessage } from "#entities/chat/types";
import { currentKit } from "./engine";

export async function ask(roomId: string, question: string, options: readonly string[]): Promise<void> {
  const { address, syncEngine } = currentKit();
  const pollInfo = { question, options: options.map((text, i) => ({ id: `opt-${i}`, text })), votes: {} };
  const message = { roomId, senderId: address, type: "poll", content: question, pollInfo } as const;
  await syncEngine.submit(message, "send_poll", { question, options: [...options] });
}

export async function vote({ id }: DisplayMessage, optionId: string): Promise<void> {
  await submitVote(currentKit().syncEngine, id, optionId);
}

export async function endPoll({ id }: DisplayMessage): Promise<void> {
  await submitPollEnd(currentKit().syncEngine, id);
}
