import { whenever } from "@vueuse/core";
import { onScopeDispose, watch } from "vue";
import type { ChatStore } from "#entities/chat/store/index";
import { useChannelStore } from "#entities/platform/channels/index";
import { storageKey } from "#shared/lib/storage/storedValue";

const KEY = storageKey("openChat");

/** Reopens the conversation or channel after a reload. Its id is stored for this tab while the page is shown. */
export function useReopening(chat: ChatStore): void {
  const channels = useChannelStore();
  const store = (opened: string | null) =>
    opened ? sessionStorage.setItem(KEY, opened) : sessionStorage.removeItem(KEY);

  const stored = sessionStorage.getItem(KEY);
  const opened = () => chat.activeRoomId ?? channels.activeChannelAddress;
  function reopen(): void {
    if (!stored || opened()) return;
    if (chat.storedRoomMap.has(stored)) chat.setActiveRoom(stored);
    else if (channels.channels.some(({ address }) => address === stored)) channels.setActiveChannel(stored);
  }
  whenever(() => chat.storedRoomsReady, reopen, { immediate: true, once: true });
  if (opened()) store(opened());
  watch(opened, store);
  onScopeDispose(() => store(null));
}
