import { ref } from "vue";
import { useEventListener } from "#shared/lib/page/eventListener";
import { isShortcut } from "#shared/lib/interaction/shortcut";

export const isSearching = ref(false);

/** Ctrl+K opens and closes the quick search, except in a dialog. It works while the chat engine, with the search, is still loading. */
export function useQuickSearch(isSignedIn: () => boolean): void {
  useEventListener<KeyboardEvent>(document, "keydown", (event) => {
    if (!isSignedIn() || !isShortcut(event, "k")) return;
    event.preventDefault();
    isSearching.value = !isSearching.value && !(event.target as Element).closest("[aria-modal]");
  });
}
