import { triggerRef } from "vue";
import { addressFromMatrixId } from "#entities/chat/messages/index";
import { isSentUnencrypted } from "#entities/chat/outbox/index";
import { roomOf } from "../rooms/roomMirror";
import type { ChatState } from "../state";

/** "disputed": all members have published keys, but the platform's proxies disagree about some of them. */
export type PeerKeysStatus = "not-encrypted" | "unknown" | "missing" | "disputed" | "available";

function statusOf(state: ChatState, roomId: string): PeerKeysStatus {
  if (isSentUnencrypted(state.service, state.service.getRoom(roomId), roomOf(state, roomId))) return "not-encrypted";
  const crypto = state.hcrypto.value?.rooms.get(roomId);
  if (!crypto) return "unknown";
  if (crypto.canBeEncrypt()) return "available";
  const disputed = crypto.withDisputedKeys().length;
  return disputed && disputed === crypto.withoutKeys().length ? "disputed" : "missing";
}

/** Whether messages to the room can be encrypted for all its members. Updates `peerKeysStatus`, too. */
export function checkPeerKeys(state: ChatState, roomId: string): PeerKeysStatus {
  const status = statusOf(state, roomId);
  const { peerKeysStatus } = state.members;
  if (peerKeysStatus.value.get(roomId) !== status) {
    peerKeysStatus.value.set(roomId, status);
    triggerRef(peerKeysStatus);
  }
  return status;
}

/**
 * Addresses of the members for whom messages can't be encrypted: those without keys, or else those with disputed keys. If
 * messages are sent all the same, these members can't read them. Call `ensureRoomCrypto` before: it loads the keys.
 */
export function missingKeysOf(state: ChatState, roomId: string): string[] {
  const crypto = state.hcrypto.value?.rooms.get(roomId);
  const disputed = crypto?.withDisputedKeys() ?? [];
  const missing = crypto?.withoutKeys().filter((id) => !disputed.includes(id)) ?? [];
  return (missing.length ? missing : disputed)
    .map(addressFromMatrixId)
    .filter((address) => address !== state.accountAddress.value);
}
