/**
 * What is open, and what closes next: by a phone's back button, the browser's, or Escape. It is the thing with the highest
 * priority, and among equals the one opened last.
 *
 * Priorities: 110 menus of what covers the page · 100 calls and full-screen viewers · 90 dialogs, sheets and pickers ·
 * 80 panels beside a conversation · 76 chosen messages, and what is being recorded · 75 a reply or edit ·
 * 70 pages inside the chat page · 60 the conversation itself · 50 to 56 tabs, filters and pages.
 */
import { computed, onMounted, onUnmounted, shallowRef, toValue, watch, type MaybeRefOrGetter } from "vue";

/** Deals with the press, unless it answers false. */
type BackHandler = () => unknown;

const entries = shallowRef<{ id: string; priority: number; handler: BackHandler }[]>([]);

export const openCount = computed(() => entries.value.length);

const remove = (id: string) => {
  entries.value = entries.value.filter((entry) => entry.id !== id);
};

function add(id: string, priority: number, handler: BackHandler): void {
  remove(id);
  const place = entries.value.findIndex((entry) => entry.priority <= priority);
  entries.value = entries.value.toSpliced(place < 0 ? entries.value.length : place, 0, { id, priority, handler });
}

/**
 * Answers while the component is mounted. Whatever opens and closes without being mounted anew passes `open` as well: the
 * browser's history has a step for each open thing.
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

/** Passes one press on. False when nobody had anything to close. */
export const handleBackButton = (): boolean => entries.value.some((entry) => entry.handler() !== false);
