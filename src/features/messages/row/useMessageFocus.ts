/**
 * Roving tabindex for the messages: Tab reaches only the message that had the focus last, at first the newest. The arrow keys
 * move to other messages, and Tab moves on through the buttons and links in the focused message.
 */
import { createSharedComposable } from "@vueuse/core";
import { computed, onMounted, onUpdated, provide, shallowRef, watch, type Ref } from "vue";
import { useChatStore } from "#entities/chat/store/index";
import type { DisplayMessage } from "#entities/chat/types";
import { focusablesChangedKey } from "#features/posts/index";
import { isFromBeforeJoining, isSystemLine } from "../bubble/index";

const ROWS_PER_PAGE = 10;

const keyOf = ({ _key, id }: DisplayMessage) => _key ?? id;

export const useTabStop = createSharedComposable(() => {
  const chat = useChatStore();
  const focused = shallowRef<string>();
  const joinedAt = computed(() => chat.storedRoomMap.get(chat.activeRoomId ?? "")?.joinedAt);
  const current = computed(() => {
    const isFocused = (message: DisplayMessage) => keyOf(message) === focused.value;
    const { messages } = chat.timeline;
    const isRow = (message: DisplayMessage) => !isSystemLine(message) && !isFromBeforeJoining(message, joinedAt.value);
    const message = messages.find(isFocused) ?? messages.findLast(isRow);
    return message && keyOf(message);
  });
  // a copy, since rows that depend on the computed value would all be checked whenever the messages change
  const stop = shallowRef<string>();
  watch(current, (key) => (stop.value = key), { immediate: true });
  return { stop, setStop: (message?: DisplayMessage) => (focused.value = message && keyOf(message)) };
});

export function useMessageFocus(row: Ref<HTMLElement | null>, message: () => DisplayMessage) {
  const { stop, setStop } = useTabStop();
  const isStop = computed(() => stop.value === keyOf(message()));

  function setInnerStops(): void {
    for (const element of row.value?.querySelectorAll<HTMLElement>("a[href], button, input") ?? [])
      element.tabIndex = isStop.value ? 0 : -1;
  }
  onMounted(setInnerStops);
  onUpdated(setInnerStops);
  provide(focusablesChangedKey, setInnerStops);
  watch(isStop, setInnerStops, { flush: "post" });

  /** Returns false for keys that don't move the focus. */
  function moveFocus(key: string): boolean {
    const rows = [...document.querySelectorAll<HTMLElement>("[data-message-id]")];
    const index = rows.indexOf(row.value!);
    const steps: Record<string, number> = {
      ArrowUp: -1,
      ArrowDown: 1,
      PageUp: -ROWS_PER_PAGE,
      PageDown: ROWS_PER_PAGE,
      Home: -index,
      End: rows.length,
    };
    if (!(key in steps)) return false;
    rows[Math.max(0, Math.min(index + steps[key], rows.length - 1))].focus();
    return true;
  }
  return { isStop, moveFocus, noteFocus: () => setStop(message()) };
}
