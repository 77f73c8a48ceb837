import { useEventListener } from "@vueuse/core";
import { computed, ref, watch } from "vue";
import { useChatStore } from "#entities/chat/store/index";
import { isShortcut } from "#shared/lib/shortcut";

/** Whether the open room is being searched, and for what. The browser's own shortcut starts it. */
export function useSearching(focus: () => void) {
  const chat = useChatStore();
  const isSearching = ref(false);
  const foundText = ref("");
  const mayStart = computed(() => !!chat.chatDbKitRef && chat.activeRoom?.membership === "join");

  watch(
    () => chat.activeRoomId,
    () => (isSearching.value = false),
  );
  watch(isSearching, () => (foundText.value = ""));

  useEventListener(document, "keydown", (event) => {
    const isInDialog = !!(event.target as Element).closest("[aria-modal]");
    if (!isShortcut(event, "f") || isInDialog || !mayStart.value) return;
    event.preventDefault();
    if (isSearching.value) focus();
    isSearching.value = true;
  });
  return { isSearching, foundText };
}
