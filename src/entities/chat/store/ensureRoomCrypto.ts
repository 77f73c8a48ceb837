import type { HcryptoRoom } from "#entities/chat/crypto/index";
import { recipientsOf } from "#entities/chat/outbox/index";
import { roomOf } from "./rooms/roomMirror";
import type { ChatState } from "./state";

/**
 * The room's encryption object, which asks for the keys that it lacks; none for rooms that the client does not know. Public ones
 * have one too: they may hold texts from before.
 */
export async function ensureRoomCrypto(state: ChatState, roomId: string): Promise<HcryptoRoom | undefined> {
  const room = state.service.getRoom(roomId);
  if (!state.hcrypto.value || !room) return undefined;
  try {
    const crypto = state.hcrypto.value.rooms.get(roomId) ?? (await state.hcrypto.value.addRoom(room));
    const row = roomOf(state, roomId);
    if (row?.peer) crypto.readers = recipientsOf(row);
    return crypto;
  } catch (error) {
    console.warn("[chat-store] ensureRoomCrypto failed for", roomId, error);
    return undefined;
  }
}

/** For the user who asks to try one message again. */
export async function retryMessageDecryption(state: ChatState, eventId: string): Promise<boolean> {
  try {
    return (await state.chatDbKitRef.value?.decryptionWorker.decryptMessageNow(eventId)) ?? false;
  } catch {
    return false;
  }
}
