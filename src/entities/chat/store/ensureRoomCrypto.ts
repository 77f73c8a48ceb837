import type { HcryptoRoom } from "#entities/chat/crypto/index";
import { recipientsOf } from "#entities/chat/outbox/index";
import { roomOf } from "./rooms/roomMirror";
import type { ChatState } from "./state";

/**
 * Returns the room's encryption object, which requests missing keys. Undefined for rooms that the client doesn't know.
 * Public rooms need one as well, for messages from before they were made public.
 */
export async function ensureRoomCrypto(state: ChatState, roomId: string): Promise<HcryptoRoom | undefined> {
  const room = state.service.getRoom(roomId);
  if (!state.hcrypto.value || !room) return undefined;
  try {
    const crypto = state.hcrypto.value.rooms.get(roomId) ?? (await state.hcrypto.value.addRoom(room));
    const row = roomOf(state, roomId);
    if (row?.peer) crypto.recipients = recipientsOf(row);
    return crypto;
  } catch (error) {
    console.warn("[chat-store] ensureRoomCrypto failed for", roomId, error);
    return undefined;
  }
}

/** Called when the user retries one message. Resolves to whether it is decrypted. */
export async function retryMessageDecryption(state: ChatState, eventId: string): Promise<boolean> {
  try {
    return (await state.chatDbKitRef.value?.decryptionWorker.decryptMessageNow(eventId)) ?? false;
  } catch {
    return false;
  }
}
