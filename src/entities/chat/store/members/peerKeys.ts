import { triggerRef } from "vue";
import { addressFromMatrixId } from "#entities/chat/messages/index";
import { isSentInClear } from "#entities/chat/outbox/index";
import type { ChatState, PeerKeysStatus } from "../state";

function statusOf(state: ChatState, roomId: string): PeerKeysStatus {
  const { service, storedRoomMap } = state;
  if (isSentInClear(service, service.getRoom(roomId), storedRoomMap.value.get(roomId))) return "not-encrypted";
  const crypto = state.hcrypto.value?.rooms.get(roomId);
  if (!crypto) return "unknown";
  return crypto.canBeEncrypt() ? "available" : "missing";
}

/** Whether messages to the room can be encrypted for all its members; remembered for the views. */
export function checkPeerKeys(state: ChatState, roomId: string): PeerKeysStatus {
  const status = statusOf(state, roomId);
  if (state.peerKeysStatus.value.get(roomId) !== status) {
    state.peerKeysStatus.value.set(roomId, status);
    triggerRef(state.peerKeysStatus);
  }
  return status;
}

/** The others in the room to whom nothing can be encrypted. What is known now: prepare the room's encryption first. */
export function missingKeysOf(state: ChatState, roomId: string): string[] {
  const ids = state.hcrypto.value?.rooms.get(roomId)?.withoutKeys() ?? [];
  return ids.map(addressFromMatrixId).filter((address) => address !== state.accountAddress.value);
}
