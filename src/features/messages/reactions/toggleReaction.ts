import { react } from "#entities/chat/actions/index";
import type { DisplayMessage } from "#entities/chat/types";
import { playReaction } from "./reactionEffect";

/** Gives or takes back a reaction. A new one is greeted. */
export function toggleReaction(message: DisplayMessage, emoji: string): void {
  const isNew = !message.reactions?.[emoji]?.myEventId;
  void react(message, emoji);
  if (isNew) void playReaction(emoji);
}
