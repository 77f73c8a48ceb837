/** Messages from before joining can't be decrypted. One line stands for all of them, so loading more of them shows nothing new. */
import { refAutoReset, useEventListener } from "@vueuse/core";
import { computed } from "vue";
import { useChatStore } from "#entities/chat/store/index";
import { isFromBeforeJoining } from "../bubble/index";

/** After so many unreadable messages, more are loaded only while the user scrolls on. Half of what the list can hold. */
const MAX_UNREADABLE = 150;
/** The user counts as scrolling for so long after each step. */
const SCROLLING_MS = 1000;
const KEYS: Record<string, number> = { ArrowUp: -1, PageUp: -1, Home: -1, ArrowDown: 1, PageDown: 1, End: 1 };

export function useBeforeJoining(roomId: string, scroller: () => HTMLElement | null) {
  const chat = useChatStore();
  const { timeline } = chat;
  const joinedAt = computed(() => chat.storedRoomMap.get(roomId)?.joinedAt);
  const isReadable = (messages: typeof timeline.messages) =>
    messages.length < MAX_UNREADABLE || !messages.every((message) => isFromBeforeJoining(message, joinedAt.value));

  /** The direction in which the user scrolls: -1 is up. */
  const direction = refAutoReset(0, SCROLLING_MS);
  const noteScroll = (by: number) => {
    if (by) direction.value = Math.sign(by);
  };
  // a list with only that line can't be scrolled, so the input itself counts
  let touchY = 0;
  useEventListener(scroller, "wheel", ({ deltaY }) => noteScroll(deltaY), { passive: true });
  useEventListener(scroller, "keydown", ({ key }) => noteScroll(KEYS[key] ?? 0));
  useEventListener(scroller, "touchstart", ({ touches }) => void (touchY = touches[0].clientY), { passive: true });
  useEventListener(scroller, "touchmove", ({ touches }) => noteScroll(touchY - touches[0].clientY), {
    passive: true,
  });

  const isOlderReadable = computed(() => isReadable(timeline.messages.slice(0, MAX_UNREADABLE)));
  const isNewerReadable = computed(() => isReadable(timeline.messages.slice(-MAX_UNREADABLE)));
  /**
   * Whether to load more at the end of the list in the direction `towards`. If that end is unreadable, only while the user
   * scrolls there. If the other end is unreadable, not while the user scrolls to that one: the list has a limited length, so
   * messages loaded here would drop those just loaded there.
   */
  const mayLoadMore = (isReadableHere: boolean, isReadableThere: boolean, towards: number) =>
    isReadableHere ? isReadableThere || direction.value !== -towards : direction.value === towards;
  return {
    joinedAt,
    /** To be called with the distance of each scroll. */
    noteScroll,
    hasOlder: computed(() => timeline.hasOlder && mayLoadMore(isOlderReadable.value, isNewerReadable.value, -1)),
    hasNewer: computed(() => timeline.hasNewer && mayLoadMore(isNewerReadable.value, isOlderReadable.value, 1)),
  };
}
