/** What was encrypted for others before the account came in. One line stands for all of it, so loading more shows nothing. */
import { refAutoReset, useEventListener } from "@vueuse/core";
import { computed } from "vue";
import { useChatStore } from "#entities/chat/store/index";
import { isFromBeforeJoining } from "../bubble/index";

/** Behind so many that can't be read, only who goes on scrolling finds more. Half of what is shown at once. */
const LONGEST_PASSED = 150;
/** So long after each move it is looked for. */
const PASSING_MS = 1000;
const KEYS: Record<string, number> = { ArrowUp: -1, PageUp: -1, Home: -1, ArrowDown: 1, PageDown: 1, End: 1 };

export function useBeforeJoining(roomId: string, scroller: () => HTMLElement | null) {
  const chat = useChatStore();
  const { timeline } = chat;
  const joinedAt = computed(() => chat.storedRoomMap.get(roomId)?.joinedAt);
  const isReadable = (messages: typeof timeline.messages) =>
    messages.length < LONGEST_PASSED || !messages.every((message) => isFromBeforeJoining(message, joinedAt.value));

  /** Where somebody scrolls to: -1 is up. */
  const way = refAutoReset(0, PASSING_MS);
  const goOn = (by: number) => {
    if (by) way.value = Math.sign(by);
  };
  // the one line may leave nothing that could be scrolled
  let touchedAt = 0;
  useEventListener(scroller, "wheel", ({ deltaY }) => goOn(deltaY), { passive: true });
  useEventListener(scroller, "keydown", ({ key }) => goOn(KEYS[key] ?? 0));
  useEventListener(scroller, "touchstart", ({ touches }) => void (touchedAt = touches[0].clientY), { passive: true });
  useEventListener(scroller, "touchmove", ({ touches }) => goOn(touchedAt - touches[0].clientY), { passive: true });

  const isOlderReadable = computed(() => isReadable(timeline.messages.slice(0, LONGEST_PASSED)));
  const isNewerReadable = computed(() => isReadable(timeline.messages.slice(-LONGEST_PASSED)));
  /**
   * Whether to load more at this end. The list has a limited length: messages that were dropped at the other end must
   * not be loaded there again.
   */
  const leadsOn = (isReadableHere: boolean, isReadableThere: boolean, towards: number) =>
    isReadableHere ? isReadableThere || way.value !== -towards : way.value === towards;
  return {
    joinedAt,
    /** Somebody has scrolled by so much. */
    goOn,
    hasOlder: computed(() => timeline.hasOlder && leadsOn(isOlderReadable.value, isNewerReadable.value, -1)),
    hasNewer: computed(() => timeline.hasNewer && leadsOn(isNewerReadable.value, isOlderReadable.value, 1)),
  };
}
