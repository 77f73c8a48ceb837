import { triggerRef } from "vue";
import { addressFromMatrixId } from "#entities/chat/messages/index";
import { isSentUnencrypted } from "#entities/chat/outbox/index";
import { roomOf } from "../rooms/roomMirror";
import type { ChatState } from "../state";

/** Whether messages to a room can be encrypted for all its members. "disputed": all have keys, but the servers differ about some. */
export type PeerKeysStatus = "not-encrypted" | "unknown" | "missing" | "disputed" | "available";

function statusOf(state: ChatState, roomId: string): PeerKeysStatus {
  if (isSentUnencrypted(state.service, state.service.getRoom(roomId), roomOf(state, roomId))) return "not-encrypted";
  const crypto = state.hcrypto.value?.rooms.get(roomId);
  if (!crypto) return "unknown";
  if (crypto.canBeEncrypt()) return "available";
  const disputed = crypto.withDisputedKeys().length;
  return disputed && disputed === crypto.withoutKeys().length ? "disputed" : "missing";
}

/** Whether messages to the room can be encrypted for all its members; remembered for the views. */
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
 * The others in the room to whom nothing can be encrypted: who has no keys, else about whose keys the servers differ. Where texts
 * go out all the same, who can't read them. What is known now: prepare the room's encryption first.
 */
export function missingKeysOf(state: ChatState, roomId: string): string[] {
  const crypto = state.hcrypto.value?.rooms.get(roomId);
  const disputed = crypto?.withDisputedKeys() ?? [];
  const missing = crypto?.withoutKeys().filter((id) => !disputed.includes(id)) ?? [];
  return (missing.length ? missing : disputed)
    .map(addressFromMatrixId)
    .filter((address) => address !== state.accountAddress.value);
}
