/** Tells which messages were on the screen. Nobody reads in a hidden window: there it waits for the return. */
import { useDocumentVisibility, useThrottleFn } from "@vueuse/core";
import { onScopeDispose, watch } from "vue";
import { useChatStore } from "#entities/chat/store/index";
import type { ListItem } from "./timelineItems";

const REPORT_MS = 2000;
/** So much of a message, or of the view, has to be in sight. */
const SEEN = 0.3;

interface View {
  scroller: HTMLElement;
  list: HTMLElement;
  rowAt(height: number): number;
}

/** `view`: none as long as the place of the messages is not settled. Call `look` whenever other ones may be in sight. */
export function useReadTracker(roomId: string, items: () => readonly ListItem[], view: () => View | undefined) {
  const chat = useChatStore();
  const visibility = useDocumentVisibility();
  let seen = 0;
  let reported = 0;

  function report(): void {
    if (seen <= reported) return;
    reported = seen;
    chat.advanceInboundWatermark(roomId, seen);
  }
  const reportSoon = useThrottleFn(report, REPORT_MS, true);

  /** Of the newest message of others in sight, or above it: what is above counts as read too. */
  function newestInSight({ scroller, list, rowAt }: View): number {
    const area = scroller.getBoundingClientRect();
    const isSeen = (row: Element) => {
      const { top, bottom, height } = row.getBoundingClientRect();
      return Math.min(bottom, area.bottom) - Math.max(top, area.top) >= SEEN * Math.min(height, area.height);
    };
    let last = Math.min(rowAt(area.height), list.children.length - 1);
    if (last > 0 && !isSeen(list.children[last])) last--;
    const isOfOthers = (item: ListItem) => "message" in item && item.message.senderId !== chat.accountAddress;
    const newest = items().findLast((item, i) => i <= last && isOfOthers(item));
    return newest && "message" in newest ? newest.message.timestamp : 0;
  }

  /** `isAtEnd`: nothing newer can follow soon, and the newest shall not count as unread any longer. */
  function look(isAtEnd = false): void {
    const shown = view();
    if (!shown || visibility.value !== "visible") return;
    seen = Math.max(seen, newestInSight(shown));
    if (isAtEnd) report();
    else void reportSoon();
  }

  watch(visibility, () => look(true));
  onScopeDispose(report);
  return look;
}
