import { encryptedSize, isTooLarge } from "#entities/chat/crypto/index";
import { MAX_CONTENT_BYTES } from "#entities/chat/matrix/index";
import { useChatStore } from "#entities/chat/store/index";

/** For what stands beside the text: whom it answers, whose words they are. */
const DETAILS_BYTES = 500;

/** Whether the server will take the text. An edit carries it twice. */
export function fitsInOneEvent(roomId: string, text: string, isEdit: boolean): boolean {
  const chat = useChatStore();
  const room = chat.service.getRoom(roomId);
  const isOpen = chat.isRoomPublic(roomId) || (!!room && isTooLarge(room));
  const bytes = new TextEncoder().encode(isOpen ? JSON.stringify(text) : text).length;
  const isGroup = chat.storedRoomMap.get(roomId)?.isGroup ?? true; // these have room for less
  const size = DETAILS_BYTES + (isOpen ? bytes : encryptedSize(bytes, isGroup));
  return (isEdit ? 2 * size : size) <= MAX_CONTENT_BYTES;
}
