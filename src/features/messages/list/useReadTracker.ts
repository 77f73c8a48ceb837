/**
 * Tells which messages were on the screen, or were passed by: by scrolling, or because others followed while somebody looked on.
 * Nobody reads in a hidden window: there it waits for the return.
 */
import { useDocumentVisibility, useThrottleFn, useTimeoutFn } from "@vueuse/core";
import { onScopeDispose, watch } from "vue";
import { serverNow } from "#entities/chat/matrix/index";
import { useChatStore } from "#entities/chat/store/index";
import type { ListItem } from "./timelineItems";

const REPORT_MS = 2000;
const AGAIN_MS = 1000;
/** Where the list is only for a moment, on its way to another place, nobody sees anything. */
const LOOK_MS = 50;
/** On a poor line the server's clock seems to be behind. */
const DOUBT_MS = 5000;
/** So much of a message, or of the view, has to be in sight. */
const SEEN = 0.3;

interface View {
  scroller: HTMLElement;
  list: HTMLElement;
  rowAt(height: number): number;
}

interface Options {
  /** None as long as the place of the messages is not settled. */
  view(): View | undefined;
  /** Whether the list goes on with what arrives. */
  isFollowing(): boolean;
  /** Leads to what is unread and was not seen. False as long as it is not known where that begins, or it is later than that time. */
  showMissed(followedSince?: number): Promise<boolean>;
  /** The same for who comes back, and follows the newest messages. */
  comeBack(): Promise<void>;
}

export function useReadTracker(
  roomId: string,
  items: () => readonly ListItem[],
  { view, isFollowing, showMissed, comeBack }: Options,
) {
  const chat = useChatStore();
  const visibility = useDocumentVisibility();
  const seen = new Set<string>();
  /** What was said before came while nobody looked on, or the device could not hear. Infinity while that is being stored. */
  let hearsSince = serverNow() + DOUBT_MS;
  /** What was said later came while somebody looked on at the end. */
  let followedSince = Infinity;
  let found = { timestamp: 0, after: 0, messages: chat.timeline.messages, followedSince };
  let isTold = true;
  let isEnded = false;

  const isOfOthers = (item: ListItem) => item.kind === "message" && item.message.senderId !== chat.accountAddress;
  const timeOf = (item?: ListItem) => (item && "message" in item ? item.message.timestamp : 0);

  function rowsInSight({ scroller, list, rowAt }: View): [first: number, last: number] {
    const area = scroller.getBoundingClientRect();
    const isSeen = (row: Element) => {
      const { top, bottom, height } = row.getBoundingClientRect();
      return Math.min(bottom, area.bottom) - Math.max(top, area.top) >= SEEN * Math.min(height, area.height);
    };
    let [first, last] = [rowAt(0), Math.min(rowAt(area.height), list.children.length - 1)];
    if (first < last && !isSeen(list.children[first])) first++;
    if (first < last && !isSeen(list.children[last])) last--;
    return [first, last];
  }

  /** Of a chat in which nobody has written yet: what comes next is unread. */
  const beginning = (shown: readonly ListItem[]) =>
    chat.timeline.hasOlder ? undefined : shown.findLast((item) => "message" in item);

  /** All around the newest one in sight, up to the next that was not seen. */
  function stretchAround(shown: readonly ListItem[], last: number): typeof found {
    const isUnseen = (item: ListItem) => isOfOthers(item) && !seen.has(item.key);
    const next = shown.findIndex((item, i) => i > last && isUnseen(item));
    const newest = shown.slice(0, next < 0 ? undefined : next).findLast(isOfOthers) ?? beginning(shown);
    const before = shown.findLast((item, i) => i <= last && isUnseen(item));
    const { messages } = chat.timeline; // the first of them may have no place in the list
    const start = (messages[0]?.timestamp ?? 0) - 1;
    // who hurries on has passed by what the list has dropped since the last look
    const goesOn = start < found.timestamp && start > found.after;
    const after = before ? timeOf(before) : goesOn ? found.after : start;
    return { timestamp: timeOf(newest), after, messages, followedSince };
  }

  async function report(): Promise<void> {
    if (isTold) return;
    isTold = true;
    const { timestamp, ...details } = found;
    if (!timestamp || (await chat.advanceInboundWatermark(roomId, timestamp, details)) || isEnded) return;
    isTold = false;
    if (!(await showMissed(followedSince)) && !isEnded) lookAgain.start();
  }
  const reportSoon = useThrottleFn(report, REPORT_MS, true);

  /** How far somebody has scrolled since the last look. */
  let scrolled = 0;
  function look(): void {
    const shown = view();
    if (!shown || visibility.value !== "visible" || hearsSince === Infinity) return;
    const rows = items();
    const [first, last] = rowsInSight(shown);
    const { scroller, rowAt } = shown;
    const from = scrolled > 0 ? rowAt(-scrolled) : first;
    const to = scrolled < 0 ? rowAt(scroller.clientHeight - scrolled) - 1 : last; // the edge cut the next one
    for (const { key } of rows.slice(from, 1 + Math.max(to, last))) seen.add(key);
    followedSince = isFollowing() ? Math.min(followedSince, Math.max(hearsSince, timeOf(rows[last]))) : Infinity;
    for (const item of rows.slice(0, first)) if (timeOf(item) > followedSince) seen.add(item.key);
    scrolled = 0;
    const stretch = stretchAround(rows, last);
    if (stretch.timestamp !== found.timestamp || stretch.after !== found.after) isTold = false;
    found = stretch;
    if (isFollowing())
      void report(); // nothing newer can follow soon, and the newest shall not count as unread any longer
    else void reportSoon();
  }
  const lookSoon = useTimeoutFn(look, LOOK_MS, { immediate: false });
  const lookAgain = useTimeoutFn(look, AGAIN_MS, { immediate: false });

  /** To be called whenever other messages may be in sight. */
  function noteChange(scrolledBy = 0): void {
    scrolled += scrolledBy;
    if (!lookSoon.isPending.value) lookSoon.start();
  }

  /** Who goes on to the newest message passes by all that is there. */
  function passAll(saidUntil = Infinity): void {
    if (hearsSince === Infinity) return; // what was missed is coming in just now
    const newest = items().findLast((item) => isOfOthers(item) && timeOf(item) <= saidUntil);
    const { messages } = chat.timeline;
    if (newest && visibility.value === "visible")
      void chat.advanceInboundWatermark(roomId, timeOf(newest), { messages });
  }

  /** Until it is known what was missed, nothing counts as seen. */
  async function hearAgain(): Promise<void> {
    if (visibility.value === "hidden") void report(); // a phone that is locked may not work on for long
    if (hearsSince === Infinity) return;
    hearsSince = followedSince = Infinity;
    const isBack = view() && visibility.value === "visible" && isFollowing();
    await Promise.allSettled([isBack ? comeBack() : chat.missedNews]); // else one failure would end all reading here
    if (isEnded) return;
    hearsSince = serverNow() + DOUBT_MS;
    noteChange();
  }
  watch([visibility, () => chat.missedNews], hearAgain, { flush: "sync" });
  onScopeDispose(() => {
    isEnded = true;
    void report();
  });
  return { noteChange, passAll };
}
