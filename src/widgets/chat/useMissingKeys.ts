/** Finds members of the open conversation without encryption keys. Checks again every 30 seconds while keys are missing. */
import { onScopeDispose, ref, shallowRef, watch } from "vue";
import { useChatStore } from "#entities/chat/store/index";
import { Timers } from "#shared/lib/async/timers";

const RECHECK_MS = 30_000;
/** On a slow connection, the client learns of a new room only after it was opened. */
const UNKNOWN_ROOM_MS = 1000;

export function useMissingKeys(roomId: () => string) {
  const chat = useChatStore();
  const timers = new Timers();
  const missing = shallowRef<string[]>([]);
  const isRetrying = ref(false);

  async function check(asksAgain = false): Promise<void> {
    const id = roomId();
    await (await chat.ensureRoomCrypto(id))?.prepare(asksAgain);
    if (id !== roomId()) return;
    chat.checkPeerKeys(id);
    missing.value = chat.missingKeysOf(id);
  }

  async function retry(): Promise<void> {
    isRetrying.value = true;
    await check(true).catch((error: unknown) => console.warn("[ChatWindow] peer-keys retry failed:", error));
    isRetrying.value = false;
  }

  const checkQuietly = () => check().catch(() => {}); // the next check follows anyway
  watch(
    roomId,
    () => {
      missing.value = [];
      void checkQuietly();
      const isUnknown = () => chat.peerKeysStatus.get(roomId()) === "unknown";
      timers.repeat("unknown room", UNKNOWN_ROOM_MS, () => isUnknown() && void checkQuietly());
      timers.repeat("recheck", RECHECK_MS, () => missing.value.length && !isRetrying.value && void checkQuietly());
    },
    { immediate: true },
  );
  // members or their keys have changed
  watch(
    () => `${chat.peerKeysStatus.get(roomId())} ${chat.activeRoom?.invitedMembers}`,
    () => void checkQuietly(),
  );
  onScopeDispose(() => timers.clearAll());
  return { missing, isRetrying, retry };
}
