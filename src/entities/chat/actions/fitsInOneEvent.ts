import { encryptedSize } from "#entities/chat/crypto/index";
import { MAX_CONTENT_BYTES } from "#entities/chat/matrix/index";
import { isSentUnencrypted } from "#entities/chat/outbox/index";
import { useChatStore } from "#entities/chat/store/index";

/** Reserved for the event's other fields, such as those of replies and forwarded messages. */
const DETAILS_BYTES = 500;

/** Whether the server accepts the text in one event. The event of an edit contains it twice. */
export function fitsInOneEvent(roomId: string, text: string, isEdit: boolean): boolean {
  const chat = useChatStore();
  const row = chat.storedRoomMap.get(roomId);
  const isUnencrypted = isSentUnencrypted(chat.service, chat.service.getRoom(roomId), row);
  const bytes = new TextEncoder().encode(isUnencrypted ? JSON.stringify(text) : text).length;
  const isGroup = row?.isGroup ?? true; // the limit is lower for groups
  const size = DETAILS_BYTES + (isUnencrypted ? bytes : encryptedSize(bytes, isGroup));
  return (isEdit ? 2 * size : size) <= MAX_CONTENT_BYTES;
}
