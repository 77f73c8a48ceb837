import { react } from "#entities/chat/actions/index";
import type { DisplayMessage } from "#entities/chat/types";
import { playReaction } from "./reactionEffect";

/** Adds or removes the user's reaction. A new one is animated. */
export function toggleReaction(message: DisplayMessage, emoji: string): void {
  const isNew = !message.reactions?.[emoji]?.myEventId;
  void react(message, emoji);
  if (isNew) void playReaction(emoji);
}
