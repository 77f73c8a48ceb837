/** Deletes messages and reactions that were redacted. */
import { WITHOUT_TRACE } from "#entities/chat/db/index";
import { addressFromMatrixId } from "#entities/chat/messages/index";
import type { RawEvent } from "../clientRoom";
import { updatePinned } from "../conversation/pinnedMessages";
import type { ChatState } from "../state";

export const redactedIdOf = ({ redacts, content }: RawEvent): string | undefined => redacts ?? content?.redacts;

export async function applyRedaction(
  state: ChatState,
  roomId: string,
  redactedEventId: string,
  redaction: RawEvent,
): Promise<void> {
  const isWithoutTrace = redaction.content?.reason === WITHOUT_TRACE;
  await state.chatDbKitRef.value?.eventWriter.writeRedaction({
    redactedEventId,
    roomId,
    ...(isWithoutTrace && { withoutTraceBy: addressFromMatrixId(redaction.sender ?? "") }),
  });
  await updatePinned(state, roomId, redactedEventId);
}
