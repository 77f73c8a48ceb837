import { toggleReaction } from "#entities/chat/outbox/index";
import type { DisplayMessage } from "#entities/chat/types";
import { currentKit } from "./engine";

/** Gives the reaction, or takes it back when it is there. Each person has one for a message: another one replaces it. */
export async function react({ id }: DisplayMessage, emoji: string): Promise<void> {
  await toggleReaction(currentKit().syncEngine, id, emoji);
}
