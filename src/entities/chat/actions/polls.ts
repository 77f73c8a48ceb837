import { useChatStore } from "#entities/chat/store/index";
import type { DisplayMessage } from "#entities/chat/types";

export async function sendPoll(roomId: string, question: string, options: readonly string[]): Promise<void> {
  const kit = useChatStore().getDbKit();
  const pollInfo = { question, options: options.map((text, i) => ({ id: `opt-${i}`, text })), votes: {} };
  const message = { roomId, senderId: kit.address, type: "poll", content: question, pollInfo } as const;
  await kit.send({ message, type: "send_poll", payload: { question, options: [...options] } });
}

export async function vote({ id }: DisplayMessage, optionId: string): Promise<void> {
  await useChatStore().getDbKit().own.run("vote", id, optionId);
}

export async function endPoll({ id }: DisplayMessage): Promise<void> {
  await useChatStore().getDbKit().own.run("endPoll", id);
}
