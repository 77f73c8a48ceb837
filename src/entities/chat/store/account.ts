/** Gives the chat state its account's database, Matrix client and encryption. */
import type { Hcrypto } from "#entities/chat/crypto/index";
import type { ChatDbKit } from "#entities/chat/kit/index";
import type { MatrixKit } from "#entities/chat/matrix/index";
import { reloadUnstored } from "./conversation/loadHistory";
import { loadInvitations } from "./members/groupInvitations";
import { checkPeerKeys } from "./members/peerKeys";
import { startInitialSyncWatch } from "./readiness";
import { retryMissedMessages } from "./rooms/missedMessages";
import type { ChatState } from "./state";

export function setChatDbKit(state: ChatState, kit: ChatDbKit): void {
  kit.eventWriter.enableBatching();
  kit.eventWriter.onUnstored = (roomId) => {
    reloadUnstored(state, roomId);
    const room = state.service.getRoom(roomId);
    if (room) retryMissedMessages(state, [room]);
  };
  state.chatDbKitRef.value = kit;
  loadInvitations(state);
}

export function getDbKit(state: ChatState): ChatDbKit {
  const kit = state.chatDbKitRef.value;
  if (!kit) throw new Error("[chat-store] ChatDbKit not initialized");
  return kit;
}

export function setHelpers(state: ChatState, matrixKit: MatrixKit, hcrypto: Hcrypto): void {
  state.matrixKit.value = matrixKit;
  state.hcrypto.value = hcrypto;
  hcrypto.onKeysLoaded = (roomId) => {
    const kit = state.chatDbKitRef.value;
    kit?.retryRoomDecryption(roomId);
    kit?.outbox
      .retryRoom(roomId)
      .catch((error: unknown) => console.warn("[chat-store] outbox not tried again:", error));
    checkPeerKeys(state, roomId);
  };
  startInitialSyncWatch(state);
}
