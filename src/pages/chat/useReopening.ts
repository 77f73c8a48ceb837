import { whenever } from "@vueuse/core";
import { onScopeDispose, watch } from "vue";
import type { ChatStore } from "#entities/chat/store/index";
import { storageKey } from "#shared/lib/storedValue";

const KEY = storageKey("openChat");

/** The open conversation is still open after the page was loaded again. Each tab has its own, and no account another's. */
export function useReopening(chat: ChatStore): void {
  const keep = (roomId: string | null) =>
    roomId ? sessionStorage.setItem(KEY, roomId) : sessionStorage.removeItem(KEY);

  const kept = sessionStorage.getItem(KEY);
  function reopen(): void {
    if (kept && !chat.activeRoomId && chat.storedRoomMap.has(kept)) chat.setActiveRoom(kept);
  }
  whenever(() => chat.storedRoomsReady, reopen, { immediate: true, once: true });
  if (chat.activeRoomId) keep(chat.activeRoomId);
  watch(() => chat.activeRoomId, keep);
  onScopeDispose(() => keep(null));
}
