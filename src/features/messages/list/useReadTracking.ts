/**
 * Decides which messages of the open chat are read, and how far the list scrolls by itself.
 *
 * All messages up to the newest one that was in the viewport are read. That is one time for each chat, the read marker, and it only
 * moves forward. While the list follows the newest messages, it stops at the first unread one. Only the user goes past that: by
 * scrolling, with the button to the newest message, or by sending. The marker does not pass a gap in the history; when messages
 * appear above the viewport because a gap was filled, the list goes back to them.
 */
import { until, useDocumentVisibility, useIdle, useTimeoutFn } from "@vueuse/core";
import { computed, nextTick, onScopeDispose, ref, shallowRef, watch } from "vue";
import { serverNow } from "#entities/chat/matrix/index";
import { IDLE_AFTER_MS, useChatStore } from "#entities/chat/store/index";
import type { DisplayMessage } from "#entities/chat/types";
import { sleep } from "#shared/lib/async/timeout";
import { useConnectivity } from "#shared/lib/page/connectivity";
import { isPageCovered } from "#shared/lib/page/pageCover";
import { isSystemLine } from "../bubble/index";
import type { ScrollAnchor } from "./scrollAnchor";
import type { ListItem, Unread } from "./timelineItems";

/** If the first unread message takes longer to load, the chat opens at the newest ones. */
const FIRST_UNREAD_TIMEOUT_MS = 1000;
/** The longer timeout of a device that has yet to learn what was read on others. */
const READ_MARKER_TIMEOUT_MS = 5000;
/** In a burst, the list doesn't scroll past messages that nobody can have read yet. */
const READING_MS = 500;
/** A message that arrives so late was missed: while the page was suspended, or the connection broken. */
const LATE_MS = 5000;
/** The viewport is read after this pause: the list may only be on its way to another position. */
const SETTLE_MS = 50;

/** Messages that were never painted are not read. */
const afterPaint = (work: () => void) => requestAnimationFrame(() => setTimeout(work));

interface List {
  items(): readonly ListItem[];
  anchor(): ScrollAnchor;
}

export function useReadTracking(roomId: string, { items, anchor }: List) {
  const chat = useChatStore();
  const { timeline } = chat;
  const visibility = useDocumentVisibility();
  /** The user may have left the device although the page is visible. */
  const { idle: isAway } = useIdle(IDLE_AFTER_MS);
  const isHidden = computed(() => visibility.value === "hidden" || isPageCovered.value || isAway.value);
  const { isOnline } = useConnectivity();
  /** The list has its first position, and can be shown. */
  const isOpen = ref(false);
  /** Stands above the messages that were unread before the user looked. */
  const divider = shallowRef<Unread>();
  /** All messages in the list up to this time were in the viewport. The read marker follows once none is missing between them. */
  let seenUntil = 0;
  /**
   * No message up to this time is unread, whether it is in the list or not: the store has found none, the user has gone past them, or
   * the chat was never read before.
   */
  let knownReadUntil = chat.wasEverRead(roomId) ? 0 : serverNow();
  /** To a search result, a pinned or a quoted message. Until the user scrolls on from there, unread messages above it stay unread. */
  let hasJumped = false;
  /** Since the chat was opened, or became visible, or the device online again. Messages from before were missed. */
  let watchedSince = serverNow();
  let isEnded = false;

  const readMarker = () => chat.getReadMarker(roomId);
  /** The marker does not pass a gap in the history. */
  const moveMarker = (time: number) => chat.advanceInboundWatermark(roomId, Math.min(time, timeline.completeUntil));
  /** The list has no unread message up to this time. */
  const readUntil = () => Math.max(seenUntil, knownReadUntil, readMarker());
  /** Whether the list reaches back to the read marker. If not, unread messages may be missing above its first one. */
  const isLoadedToMarker = () =>
    !timeline.hasOlder || timeline.messages[0]?.timestamp <= Math.max(knownReadUntil, readMarker()) + 1;
  const isIncoming = (message: DisplayMessage) => message.senderId !== chat.accountAddress && !isSystemLine(message);
  const isUnread = (message: DisplayMessage, after: number) =>
    message.timestamp > after &&
    isIncoming(message) &&
    !message.deleted &&
    (!message.callInfo || !!message.callInfo.missed);

  const firstUnreadAfter = (time: number) =>
    items().findIndex((item) => "message" in item && isUnread(item.message, time));

  /** Time of the newest message above the lower edge of the viewport. It need not be the last: an old unsent one may follow. */
  function newestInView(): number {
    const wasEverRead = chat.wasEverRead(roomId); // else own messages count, too: what comes after them is unread
    const above = items().slice(0, anchor().lastVisibleRow() + 1);
    const messages = above.flatMap((item) => ("message" in item ? [item.message] : []));
    return Math.max(0, ...messages.filter((one) => !wasEverRead || isIncoming(one)).map(({ timestamp }) => timestamp));
  }

  /**
   * Whether unread messages are above the viewport, as after a jump or when a gap was filled. Those that the user has just scrolled
   * past don't count.
   */
  function isUnreadAbove(scrolledBy = 0): boolean {
    const row = firstUnreadAfter(readUntil());
    return row >= 0 && row < anchor().rowAt(-Math.max(0, scrolledBy));
  }

  function updateMarker(scrolledBy = 0): void {
    if (!isOpen.value || isEnded || visibility.value === "hidden" || !anchor().isSettled()) return;
    if (isHidden.value && !scrolledBy) return; // a scroll may end behind a photo that the user has just opened
    const newest = newestInView();
    if (scrolledBy && hasJumped) {
      hasJumped = false;
      moveMarker(newest);
    }
    if (isLoadedToMarker()) {
      if (!isUnreadAbove(scrolledBy)) seenUntil = Math.max(seenUntil, newest);
      moveMarker(seenUntil);
    } else if (timeline.completeUntil === Infinity && newest > readMarker() && anchor().isAtEnd.value)
      void scrollToNewest();
  }
  const updateSoon = useTimeoutFn(updateMarker, SETTLE_MS, { immediate: false });

  /** To be called whenever the viewport may show other messages. */
  function onViewChange(scrolledBy = 0): void {
    if (scrolledBy) updateMarker(scrolledBy);
    if (!updateSoon.isPending.value) afterPaint(updateSoon.start);
  }

  /** Or to the first unread message, if that would leave the viewport. */
  async function scrollToNewest(isSmooth = false): Promise<void> {
    hasJumped = false;
    const first = await chat.findFirstUnread(roomId);
    await until(() => timeline.isReady || isEnded).toBe(true);
    if (isEnded || hasJumped) return; // the user has just chosen another message
    if (first) {
      const count = first.count ?? (chat.activeRoom?.unreadCount || chat.getPreOpenUnreadCount(roomId) || 0);
      divider.value = { timestamp: first.timestamp, count };
      knownReadUntil = first.timestamp - 1;
    } else if (timeline.completeUntil === Infinity) knownReadUntil = timeline.messages.at(-1)?.timestamp ?? 0;
    if (!first && timeline.hasNewer) await timeline.showNewest();
    else if (first && !timeline.messages.some(({ id }) => id === first.id))
      await timeline.showAround(first.id, () => !hasJumped);
    await nextTick();
    if (!isEnded && !hasJumped) anchor().follow(isSmooth);
  }

  /** The user goes past all unread messages. */
  async function skipToNewest(isSmooth = false): Promise<void> {
    if (!isOpen.value) return; // the user has not seen any message yet
    hasJumped = false;
    divider.value = undefined;
    if (timeline.hasNewer) await timeline.showNewest();
    // what changes the list's height would end a smooth movement
    await (isSmooth ? new Promise<void>((resolve) => afterPaint(resolve)) : nextTick());
    if (isEnded) return;
    const newest = timeline.messages.findLast(isIncoming)?.timestamp ?? 0;
    moveMarker(newest);
    if (isLoadedToMarker()) {
      seenUntil = Math.max(seenUntil, newest);
      knownReadUntil = Math.max(knownReadUntil, readMarker());
    }
    anchor().follow(isSmooth);
  }

  /** For the button to the newest message. If the user is elsewhere than where they have read to, it first leads back there. */
  async function goToNewest(isSmooth: boolean): Promise<void> {
    updateMarker();
    const isAtMarker = isLoadedToMarker() && !isUnreadAbove() && newestInView() >= Math.max(seenUntil, readMarker());
    if (!isAtMarker) return await scrollToNewest(isSmooth);
    void chat.markRoomAsRead(roomId); // includes messages that are still being loaded
    await skipToNewest(isSmooth);
  }

  /** Counts the messages below the divider again, since more may have been loaded. */
  async function updateCount(): Promise<void> {
    const line = divider.value;
    const count = line && !isEnded && (await chat.countReceivedAfter(roomId, line.timestamp - 1));
    if (count && line === divider.value) divider.value = { ...line, count };
  }

  /** `showWanted` jumps to the message that the user has chosen elsewhere, if there is one. */
  async function open(showWanted: () => Promise<boolean>): Promise<void> {
    const isEarly = chat.initialSyncStatus !== "ready";
    const firstUnread = Promise.withResolvers<void>();
    const loading = chat.loadRoomMessages(roomId, { waitForSdk: true, onFirstUnread: firstUnread.resolve });
    if (!(await showWanted())) {
      const hasUnread = chat.wasEverRead(roomId) && !!chat.getPreOpenUnreadCount(roomId);
      const timeout = sleep(readMarker() ? FIRST_UNREAD_TIMEOUT_MS : READ_MARKER_TIMEOUT_MS);
      if (hasUnread) await Promise.race([firstUnread.promise, loading, timeout]);
      if (!hasJumped) await scrollToNewest();
      if (!readMarker()) knownReadUntil = serverNow();
    }
    if (isEnded) return;
    isOpen.value = true;
    afterPaint(updateMarker);
    await loading;
    await updateCount();
    if (!isEarly || isEnded) return;
    await until(() => chat.initialSyncStatus).toBe("ready"); // the first sync may bring more
    if (isEnded) return;
    await chat.loadRoomMessages(roomId);
    await updateCount();
  }

  /** Puts the divider above messages that the user missed while the list followed the newest ones. */
  function updateDivider(): void {
    if (!isOpen.value || timeline.hasNewer || !isLoadedToMarker()) return;
    const unread = timeline.messages.filter((one) => isUnread(one, readUntil()));
    if (!unread.length) return;
    const [{ timestamp }] = unread;
    const isMissed = isHidden.value || timestamp < Math.max(watchedSince, serverNow() - LATE_MS);
    const isAboveDivider = !!divider.value && timestamp <= divider.value.timestamp; // a gap was filled
    if (isAboveDivider || (isMissed && anchor().isAtEnd.value)) divider.value = { timestamp, count: unread.length };
  }

  watch(
    () => timeline.messages,
    (messages, previous) => {
      const known = new Set(previous.map(({ id }) => id));
      const late = messages.find((one) => isUnread(one, readMarker()) && !known.has(one.id));
      if (readMarker() && late && late.timestamp <= readUntil()) {
        // a gap was filled
        seenUntil = Math.min(seenUntil, late.timestamp - 1);
        knownReadUntil = 0;
        void updateCount();
      }
      updateDivider();
    },
    { flush: "sync" },
  );
  watch(readMarker, (marker) => {
    const { timestamp = 0 } = divider.value ?? {};
    if (timestamp <= seenUntil || timestamp > marker) return;
    divider.value = undefined; // read on another device
    void scrollToNewest();
  });
  watch(
    () => timeline.completeUntil,
    () => onViewChange(),
  );
  watch([isHidden, isOnline], () => {
    watchedSince = serverNow();
    onViewChange();
  });
  onScopeDispose(() => (isEnded = true));

  /** Index of the first row with an unread message, or of the divider and day above it. */
  function firstUnreadRow(): number {
    if (!isLoadedToMarker()) return -1;
    let row = firstUnreadAfter(Math.max(knownReadUntil, Math.min(readUntil(), serverNow() - READING_MS)));
    while (["unread", "day"].includes(items()[row - 1]?.kind)) row--;
    return row;
  }

  const onJump = () => void (hasJumped = true);
  return { isOpen, open, divider, onViewChange, onJump, firstUnreadRow, skipToNewest, goToNewest };
}
