/** Messages and reactions that were taken back. */
import type { MatrixEvent, Room } from "matrix-js-sdk";
import { WITHOUT_TRACE } from "#entities/chat/db/index";
import { rawEventOf, type RawEvent } from "../clientRoom";
import { updatePinned } from "../conversation/pinnedMessages";
import type { ChatState } from "../state";

export const redactedIdOf = ({ redacts, content }: RawEvent): string | undefined => redacts ?? content?.redacts;

export async function redact(
  state: ChatState,
  roomId: string,
  redactedEventId: string,
  redaction: RawEvent,
): Promise<void> {
  const withoutTrace = redaction.content?.reason === WITHOUT_TRACE;
  await state.chatDbKitRef.value?.eventWriter.writeRedaction({ redactedEventId, roomId, withoutTrace });
  await updatePinned(state, roomId, redactedEventId);
}

export async function handleRedactionEvent(
  state: ChatState,
  event: MatrixEvent,
  { roomId }: Pick<Room, "roomId">,
): Promise<void> {
  const redaction = rawEventOf(event);
  const redactedId = redactedIdOf(redaction);
  if (!redactedId) return;
  try {
    await redact(state, roomId, redactedId, redaction);
  } catch (error) {
    console.warn("[chat-store] handleRedactionEvent error:", error);
  }
}
