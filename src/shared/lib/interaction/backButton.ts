/**
 * The stack of open dialogs, panels and pages. A phone's back button, the browser's, or Escape closes the one with the highest
 * priority, and among equals the one that was opened last.
 *
 * Priorities: 110 menus over full-screen viewers · 100 calls and full-screen viewers · 90 dialogs, sheets and pickers ·
 * 80 panels beside a conversation · 76 selected messages, and a recording · 75 a reply or edit ·
 * 70 pages inside the chat page · 60 the conversation itself · 50 to 56 tabs, filters and pages.
 */
import { computed, onMounted, onUnmounted, shallowRef, toValue, watch, type MaybeRefOrGetter } from "vue";

/** Returns false when it had nothing to close: the next handler is called then. */
type BackHandler = () => unknown;

const entries = shallowRef<{ id: string; priority: number; handler: BackHandler }[]>([]);

export const openCount = computed(() => entries.value.length);

const remove = (id: string) => {
  entries.value = entries.value.filter((entry) => entry.id !== id);
};

function add(id: string, priority: number, handler: BackHandler): void {
  remove(id);
  const index = entries.value.findIndex((entry) => entry.priority <= priority);
  entries.value = entries.value.toSpliced(index < 0 ? entries.value.length : index, 0, { id, priority, handler });
}

/**
 * Registers the handler while the component is mounted. A component that stays mounted while it is closed passes `open` as well,
 * since the browser's history has an entry for each registered handler.
 */
export function useBackButtonHandler(
  id: string,
  priority: MaybeRefOrGetter<number>,
  handler: BackHandler,
  open: MaybeRefOrGetter<boolean> = true,
): void {
  onMounted(() =>
    watch(
      () => toValue(open),
      (isOpen) => (isOpen ? add(id, toValue(priority), handler) : remove(id)),
      { immediate: true },
    ),
  );
  onUnmounted(() => remove(id));
}

/** Handles one press of the back button. False when nothing was open. */
export const handleBackButton = (): boolean => entries.value.some((entry) => entry.handler() !== false);
