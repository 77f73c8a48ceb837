/** Shows the user's own reactions before the server has answered. */
import { addReaction, removeReactionOf } from "#entities/chat/db/index";
import type { Reactions } from "#entities/chat/types";
import type { ChatState } from "../state";

/** Stands for the event id of a reaction that is being sent. */
const SENDING = "__optimistic__";

async function change(
  state: ChatState,
  roomId: string,
  messageId: string,
  work: (reactions: Reactions) => Reactions,
): Promise<void> {
  try {
    await state.chatDbKitRef.value?.messages.changeReactions(messageId, work);
  } catch (error) {
    console.warn("[chat-store] reaction not stored:", error);
  }
}

export const optimisticAddReaction = (
  state: ChatState,
  roomId: string,
  messageId: string,
  emoji: string,
  address: string,
): Promise<void> =>
  change(state, roomId, messageId, (reactions) =>
    addReaction(reactions, { eventId: SENDING, targetEventId: messageId, emoji, senderAddress: address, isMine: true }),
  );

export const optimisticRemoveReaction = (
  state: ChatState,
  roomId: string,
  messageId: string,
  emoji: string,
  address: string,
): Promise<void> => change(state, roomId, messageId, (reactions) => removeReactionOf(reactions, emoji, address, true));

/** The server has the reaction. */
export const setReactionEventId = (
  state: ChatState,
  roomId: string,
  messageId: string,
  emoji: string,
  eventId: string,
): Promise<void> =>
  change(state, roomId, messageId, (reactions) =>
    addReaction(reactions, {
      eventId,
      targetEventId: messageId,
      emoji,
      senderAddress: state.accountAddress.value,
      isMine: true,
    }),
  );
