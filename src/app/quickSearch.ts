import { ref } from "vue";
import { followEvent } from "#shared/lib/page/followEvent";
import { isShortcut } from "#shared/lib/interaction/shortcut";

export const isSearching = ref(false);

/**
 * Ctrl+K asks where to go, from everywhere but an open dialog, and the next one takes that back. The page hears it from its
 * first picture on, while the chat engine with the search is still on its way.
 */
export function useQuickSearch(isSignedIn: () => boolean): void {
  followEvent<KeyboardEvent>(document, "keydown", (event) => {
    if (!isSignedIn() || !isShortcut(event, "k")) return;
    event.preventDefault();
    isSearching.value = !isSearching.value && !(event.target as Element).closest("[aria-modal]");
  });
}
