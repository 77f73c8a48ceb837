/**
 * Opens a chat at its first unread message, and leads to the newest one. The list doesn't scroll past an unread message by itself:
 * `scrollAnchor` stops it there. Only the user goes past it: by scrolling, with the button to the newest message, or by sending.
 *
 * While messages may be missing above those in the list, it follows the newest ones, which stay unread. It goes back to the first
 * unread message once none is missing.
 *
 * `useReadMarker` decides what is read, `useUnreadLine` where the line above the unread messages stands.
 */
import { until, useDocumentVisibility, useIdle, useTimeoutFn } from "@vueuse/core";
import { computed, nextTick, onScopeDispose, ref, watch } from "vue";
import { IDLE_AFTER_MS, INPUT_EVENTS, useChatStore } from "#entities/chat/store/index";
import { sleep } from "#shared/lib/async/timeout";
import { isPageCovered } from "#shared/lib/page/pageCover";
import { type List, useReadMarker } from "./useReadMarker";
import { useUnreadLine } from "./useUnreadLine";

/** If the first unread message takes longer to load, the chat opens at the newest ones. */
const FIRST_UNREAD_TIMEOUT_MS = 1000;
/** The longer timeout of a device that has yet to learn what was read on others. */
const READ_MARKER_TIMEOUT_MS = 5000;
/** The viewport is read after this pause: the list may only be on its way to another position. */
const SETTLE_MS = 50;

/** Messages that were never painted are not read. */
const afterPaint = (work: () => void) => requestAnimationFrame(() => setTimeout(work));

export function useReadTracking(roomId: string, list: List) {
  const { anchor } = list;
  const chat = useChatStore();
  const { timeline } = chat;
  const visibility = useDocumentVisibility();
  /** The user may have left the device although the page is visible. */
  const { idle: isAway } = useIdle(IDLE_AFTER_MS, { events: [...INPUT_EVENTS, "focus"] });
  const isHidden = computed(() => visibility.value === "hidden" || isPageCovered.value || isAway.value);
  /** The list has its first position, and can be shown. */
  const isOpen = ref(false);
  const isAtEnd = () => anchor().isAtEnd.value;
  const marker = useReadMarker(roomId, list);
  const {
    line,
    update: updateLine,
    recount,
  } = useUnreadLine(roomId, marker, {
    isOpen,
    isHidden,
    isAtEnd,
    scrollToNewest: () => void scrollToNewest(),
  });
  /** To a search result, a pinned or a quoted message. Until the user scrolls on from there, unread messages above it stay unread. */
  let hasJumped = false;
  let isEnded = false;
  onScopeDispose(() => (isEnded = true));

  /** `showWanted` jumps to the message that the user has chosen elsewhere, if there is one. */
  async function open(showWanted: () => Promise<boolean>): Promise<void> {
    const isEarly = chat.initialSyncStatus !== "ready";
    const firstUnread = Promise.withResolvers<void>();
    const loading = chat.loadRoomMessages(roomId, { waitForSdk: true, onFirstUnread: firstUnread.resolve });
    if (!(await showWanted())) {
      const hasUnread = chat.wasEverRead(roomId) && !!chat.getPreOpenUnreadCount(roomId);
      const timeout = sleep(chat.getReadMarker(roomId) ? FIRST_UNREAD_TIMEOUT_MS : READ_MARKER_TIMEOUT_MS);
      if (hasUnread) await Promise.race([firstUnread.promise, loading, timeout]);
      if (!hasJumped) await scrollToNewest();
    }
    if (isEnded) return;
    isOpen.value = true;
    afterPaint(updateMarker);
    await loading;
    if (isEnded) return;
    await recount();
    if (!isEarly || isEnded) return;
    await until(() => chat.initialSyncStatus).toBe("ready"); // the first sync may bring more
    if (isEnded) return;
    await chat.loadRoomMessages(roomId);
    if (!isEnded) await recount();
  }

  /** Or to the first unread message, if that would leave the viewport. */
  async function scrollToNewest(isSmooth = false): Promise<void> {
    hasJumped = false;
    const first = await chat.findFirstUnread(roomId);
    await until(() => timeline.isReady || isEnded).toBe(true);
    if (isEnded || hasJumped) return; // the user has just chosen another message
    if (first && first.timestamp <= chat.getReadMarker(roomId)) return await scrollToNewest(isSmooth); // was read meanwhile
    marker.setFirstUnread(first);
    if (first) {
      const count = first.count ?? (chat.activeRoom?.unreadCount || chat.getPreOpenUnreadCount(roomId) || 0);
      line.value = { timestamp: first.timestamp, count };
      if (!timeline.messages.some(({ id }) => id === first.id)) await timeline.showAround(first.id, () => !hasJumped);
    } else if (timeline.hasNewer) await timeline.showNewest();
    await nextTick();
    if (!isEnded && !hasJumped) anchor().follow(isSmooth);
  }

  function updateMarker(scrolledBy = 0): void {
    if (!isOpen.value || isEnded || !anchor().isSettled()) return;
    if (isHidden.value && !scrolledBy) return; // a scroll may end behind a photo that the user has just opened
    marker.readViewport(scrolledBy, hasJumped && !!scrolledBy);
    if (scrolledBy) hasJumped = false;
    if (isAtEnd() && marker.isPastUnread() && timeline.completeUntil === Infinity) void scrollToNewest();
  }
  const updateSoon = useTimeoutFn(updateMarker, SETTLE_MS, { immediate: false });

  /** To be called whenever the viewport may show other messages. */
  function onViewChange(scrolledBy = 0): void {
    if (scrolledBy) updateMarker(scrolledBy);
    if (!updateSoon.isPending.value) afterPaint(updateSoon.start);
  }

  /** The user goes past all unread messages. */
  async function skipToNewest(isSmooth = false): Promise<void> {
    if (!isOpen.value) return; // the user has not seen any message yet
    hasJumped = false;
    line.value = undefined;
    if (timeline.hasNewer) await timeline.showNewest();
    // what changes the list's height would end a smooth movement
    await (isSmooth ? new Promise<void>((resolve) => afterPaint(resolve)) : nextTick());
    if (isEnded) return;
    marker.readAll();
    anchor().follow(isSmooth);
  }

  /** For the button to the newest message. If the user is elsewhere than where they have read to, it first leads back there. */
  async function goToNewest(isSmooth: boolean): Promise<void> {
    updateMarker();
    if (!marker.isInView()) return await scrollToNewest(isSmooth);
    void chat.markRoomAsRead(roomId); // includes messages that are still being loaded
    await skipToNewest(isSmooth);
  }

  watch(
    () => timeline.messages,
    (messages, previous) => {
      if (marker.checkForLate(messages, previous)) void recount();
      updateLine();
    },
    { flush: "sync" },
  );
  watch([isHidden, () => timeline.completeUntil], () => onViewChange());

  const onJump = () => void (hasJumped = true);
  const { hasAllUnread, firstUnreadRow } = marker;
  return {
    isOpen,
    open,
    unreadLine: line,
    onViewChange,
    onJump,
    hasAllUnread,
    firstUnreadRow,
    skipToNewest,
    goToNewest,
  };
}
