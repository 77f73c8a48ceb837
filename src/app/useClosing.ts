/**
 * Escape and the browser's back button close open dialogs, panels and pages, in the order that `backButton.ts` defines.
 *
 * Each open item has an entry in the browser's history, with the same address. Going back closes the item. When an item is closed
 * in another way, its entry is removed.
 */
import { watch } from "vue";
import { handleBackButton, openCount } from "#shared/lib/interaction/backButton";
import { isComposing } from "#shared/lib/interaction/composing";
import { useEventListener } from "#shared/lib/page/eventListener";

interface Entries {
  address: string;
  count: number;
}

/** The number of history entries for open items at the current address. */
function countEntries(): number {
  const steps = (history.state as { steps?: Entries } | null)?.steps;
  return steps?.address === location.href ? steps.count : 0;
}

function addEntry(): void {
  const steps: Entries = { address: location.href, count: countEntries() + 1 };
  history.pushState({ ...history.state, steps }, "");
}

export function useClosing(): void {
  let address = location.href;
  /** Going back to remove entries of closed items. */
  let isRemoving = false;

  function updateEntries(): void {
    if (isRemoving) return;
    address = location.href;
    while (countEntries() < openCount.value) addEntry();
    const surplus = countEntries() - openCount.value;
    if (surplus > 0) {
      isRemoving = true;
      history.go(-surplus);
    }
  }
  // after the current event: a menu that closes may open a dialog, or lead to another page
  const updateSoon = () => setTimeout(updateEntries);

  function onPopState({ state }: PopStateEvent): void {
    // without a state, the user has entered a link in the address bar
    const wentBack = state && !isRemoving && location.href === address && countEntries() < openCount.value;
    isRemoving = false;
    if (wentBack && !handleBackButton()) return history.back();
    updateSoon();
  }

  function onKeydown(event: KeyboardEvent): void {
    if (event.key !== "Escape" || event.defaultPrevented || event.repeat || isComposing(event)) return;
    if (handleBackButton()) event.preventDefault();
  }

  watch(openCount, updateSoon, { immediate: true });
  useEventListener(window, "popstate", onPopState);
  useEventListener(document, "keydown", onKeydown);
}
