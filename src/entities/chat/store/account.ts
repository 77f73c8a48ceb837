/** Binds the state to the signed-in account, and releases it. */
import type { Hcrypto } from "#entities/chat/crypto/index";
import type { ChatDbKit } from "#entities/chat/kit/index";
import type { MatrixKit } from "#entities/chat/matrix/index";
import { startInitialSyncWatch } from "./readiness";
import { resetState, type ChatState } from "./state";

export function setChatDbKit(state: ChatState, kit: ChatDbKit): void {
  kit.eventWriter.enableBatching();
  state.chatDbKitRef.value = kit;
}

export function getDbKit(state: ChatState): ChatDbKit {
  const kit = state.chatDbKitRef.value;
  if (!kit) throw new Error("[chat-store] ChatDbKit not initialized");
  return kit;
}

export function setHelpers(state: ChatState, matrixKit: MatrixKit, hcrypto: Hcrypto): void {
  state.matrixKit.value = matrixKit;
  state.hcrypto.value = hcrypto;
  startInitialSyncWatch(state);
}

/** Writes what still waits in memory. */
export async function disposeWriteBuffer(state: ChatState): Promise<void> {
  await state.chatDbKitRef.value?.eventWriter.disposeBuffer();
}

/** Forgets the account at once; resolves when what it had received is in its database. */
export async function cleanup(state: ChatState): Promise<void> {
  const writing = disposeWriteBuffer(state);
  resetState(state);
  await writing;
}
