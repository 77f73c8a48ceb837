import { useEventListener } from "@vueuse/core";
import { computed, nextTick, ref, watch } from "vue";
import { useChatStore } from "#entities/chat/store/index";
import { isShortcut } from "#shared/lib/interaction/shortcut";

/**
 * The search in the open room. The browser's shortcut for searching starts it. When it ends, the focus returns to the previous
 * element, or `leave` sets it if that element is gone. `foundText` is highlighted in the messages, also after a result of the
 * search over all chats was opened.
 */
export function useSearching(focus: () => void, leave: () => void) {
  const chat = useChatStore();
  const isSearching = ref(false);
  const foundText = ref("");
  const mayStart = computed(() => !!chat.chatDbKitRef && chat.activeRoom?.membership === "join");

  /** Set while a result of the search over all chats opens in this room. */
  const wantedText = () => {
    const message = chat.wantedMessage;
    return message?.roomId === chat.activeRoomId ? message?.foundText : undefined;
  };
  watch(
    () => chat.activeRoomId,
    () => {
      isSearching.value = false;
      foundText.value = wantedText() ?? "";
    },
  );
  watch(
    () => chat.wantedMessage,
    () => (foundText.value = wantedText() ?? foundText.value),
    { immediate: true },
  );
  /** Had the focus before the search. */
  let before: Element | null = null;
  watch(isSearching, async (isStarting) => {
    foundText.value = wantedText() ?? "";
    if (isStarting) {
      before = document.activeElement;
      return;
    }
    await nextTick();
    const { activeElement, body } = document;
    if (activeElement !== body) return;
    if (before !== body && before?.isConnected) (before as HTMLElement).focus({ preventScroll: true });
    else leave();
  });

  useEventListener(document, "keydown", (event) => {
    const isInDialog = !!(event.target as Element).closest("[aria-modal]");
    if (!isShortcut(event, "f") || isInDialog || !mayStart.value) return;
    event.preventDefault();
    if (isSearching.value) focus();
    isSearching.value = true;
  });
  return { isSearching, foundText };
}
