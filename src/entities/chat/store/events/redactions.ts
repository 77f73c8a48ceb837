/** Messages and reactions that were taken back. */
import type { MatrixEvent, Room } from "matrix-js-sdk";
import { removeReactionEvent } from "#entities/chat/db/index";
import { rawEventOf, type RawEvent } from "../clientRoom";
import { changeMessage, removeMessage } from "../messagesInMemory";
import { updatePinned } from "../conversation/pinnedMessages";
import type { ChatState } from "../state";

export const redactedIdOf = ({ redacts, content }: RawEvent): string | undefined => redacts ?? content?.redacts;

/** A reaction is found by its event id among those of the room's newest messages, whoever's it was. */
export async function redact(state: ChatState, roomId: string, redactedEventId: string): Promise<void> {
  removeMessage(state, roomId, redactedEventId);
  for (const { id, reactions } of state.messages.value.get(roomId) ?? []) {
    const left = removeReactionEvent(reactions, redactedEventId);
    if (left) changeMessage(state, roomId, id, () => ({ reactions: left }));
  }
  await state.chatDbKitRef.value?.eventWriter.writeRedaction({ redactedEventId, roomId });
  await updatePinned(state, roomId, redactedEventId);
}

export async function handleRedactionEvent(
  state: ChatState,
  event: MatrixEvent,
  { roomId }: Pick<Room, "roomId">,
): Promise<void> {
  const redactedId = redactedIdOf(rawEventOf(event));
  if (!redactedId) return;
  try {
    await redact(state, roomId, redactedId);
  } catch (error) {
    console.warn("[chat-store] handleRedactionEvent error:", error);
  }
}
