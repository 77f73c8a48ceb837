/** Messages and reactions that were taken back. */
import type { MatrixEvent, Room } from "matrix-js-sdk";
import { rawEventOf, type RawEvent } from "../clientRoom";
import { updatePinned } from "../conversation/pinnedMessages";
import type { ChatState } from "../state";

export const redactedIdOf = ({ redacts, content }: RawEvent): string | undefined => redacts ?? content?.redacts;

export async function redact(state: ChatState, roomId: string, redactedEventId: string): Promise<void> {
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
