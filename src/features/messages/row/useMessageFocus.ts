/**
 * The whole list is one stop of the Tab key: the message that had the focus last, at first the newest. From there the arrow
 * keys go to the others, and Tab goes on through what can be pressed in that message.
 */
import { createSharedComposable } from "@vueuse/core";
import { computed, onMounted, onUpdated, provide, shallowRef, watch, type Ref } from "vue";
import { useChatStore } from "#entities/chat/store/index";
import type { DisplayMessage } from "#entities/chat/types";
import { controlsChangedKey } from "#features/posts/index";
import { isFromBefore, isSystemLine } from "../bubble/index";

/** Rows that a page key passes. */
const PAGE = 10;

const keyOf = ({ _key, id }: DisplayMessage) => _key ?? id;

export const useTabStop = createSharedComposable(() => {
  const chat = useChatStore();
  const focused = shallowRef<string>();
  const joinedAt = computed(() => chat.storedRoomMap.get(chat.activeRoomId ?? "")?.joinedAt);
  const current = computed(() => {
    const isIt = (message: DisplayMessage) => keyOf(message) === focused.value;
    const { messages } = chat.timeline;
    const isRow = (message: DisplayMessage) => !isSystemLine(message) && !isFromBefore(message, joinedAt.value);
    const message = messages.find(isIt) ?? messages.findLast(isRow);
    return message && keyOf(message);
  });
  // rows that depend on the computed one would all be looked at whenever the messages change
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
  provide(controlsChangedKey, setInnerStops);
  watch(isStop, setInnerStops, { flush: "post" });

  /** False for keys that lead nowhere. */
  function moveFocus(key: string): boolean {
    const rows = [...document.querySelectorAll<HTMLElement>("[data-message-id]")];
    const place = rows.indexOf(row.value!);
    const steps: Record<string, number> = {
      ArrowUp: -1,
      ArrowDown: 1,
      PageUp: -PAGE,
      PageDown: PAGE,
      Home: -place,
      End: rows.length,
    };
    if (!(key in steps)) return false;
    rows[Math.max(0, Math.min(place + steps[key], rows.length - 1))].focus();
    return true;
  }
  return { isStop, moveFocus, noteFocus: () => setStop(message()) };
}
