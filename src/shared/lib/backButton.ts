/**
 * Who may answer a press of the back button: the open thing with the highest priority, and among equals the one opened last.
 *
 * Priorities: 100 calls and full-screen viewers · 90 dialogs, sheets and pickers · 80 panels beside a conversation ·
 * 70 pages inside the chat page · 60 the conversation itself · 50 to 56 tabs, filters and pages.
 */
import { onMounted, onUnmounted, toValue, watch, type MaybeRefOrGetter } from "vue";

/** Answers true when it has dealt with the press, false when it has nothing to close. */
export type BackHandler = () => boolean;

let entries: { id: string; priority: number; handler: BackHandler }[] = [];

const remove = (id: string) => {
  entries = entries.filter((entry) => entry.id !== id);
};

function add(id: string, priority: number, handler: BackHandler): void {
  remove(id);
  const place = entries.findIndex((entry) => entry.priority <= priority);
  entries.splice(place < 0 ? entries.length : place, 0, { id, priority, handler });
}

/**
 * Answers the back button while the component is mounted. Whatever opens and closes without being mounted anew passes
 * `open` as well, so that it counts as new each time it opens.
 */
export function useBackButtonHandler(
  id: string,
  priority: number,
  handler: BackHandler,
  open: MaybeRefOrGetter<boolean> = true,
): void {
  onMounted(() =>
    watch(
      () => toValue(open),
      (isOpen) => (isOpen ? add(id, priority, handler) : remove(id)),
      { immediate: true },
    ),
  );
  onUnmounted(() => remove(id));
}

/** Passes one press on. False when nobody had anything to close. */
export const handleBackButton = (): boolean => [...entries].some((entry) => entry.handler());
