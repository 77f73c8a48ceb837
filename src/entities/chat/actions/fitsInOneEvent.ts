import { encryptedSize } from "#entities/chat/crypto/index";
import { MAX_CONTENT_BYTES } from "#entities/chat/matrix/index";
import { isSentUnencrypted } from "#entities/chat/outbox/index";
import { useChatStore } from "#entities/chat/store/index";

/** For what stands beside the text: whom it answers, whose words they are. */
const DETAILS_BYTES = 500;

/** Whether the server will take the text. An edit carries it twice. */
export function fitsInOneEvent(roomId: string, text: string, isEdit: boolean): boolean {
  const chat = useChatStore();
  const row = chat.storedRoomMap.get(roomId);
  const isOpen = isSentUnencrypted(chat.service, chat.service.getRoom(roomId), row);
  const bytes = new TextEncoder().encode(isOpen ? JSON.stringify(text) : text).length;
  const isGroup = row?.isGroup ?? true; // these have room for less
  const size = DETAILS_BYTES + (isOpen ? bytes : encryptedSize(bytes, isGroup));
  return (isEdit ? 2 * size : size) <= MAX_CONTENT_BYTES;
}
