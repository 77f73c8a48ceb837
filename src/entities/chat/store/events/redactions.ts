/** Messages and reactions that were taken back. */
import { WITHOUT_TRACE } from "#entities/chat/db/index";
import type { RawEvent } from "../clientRoom";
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
