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

  /** The newest message in sight; those above it count as read too. */
  function newestInSight({ scroller, list, rowAt }: View): number {
    const area = scroller.getBoundingClientRect();
    for (let i = Math.min(rowAt(area.height), list.children.length - 1); i >= 0; i--) {
      const item = items()[i];
      const row = list.children[i].getBoundingClientRect();
      if (row.bottom <= area.top) break;
      const visible = Math.min(row.bottom, area.bottom) - Math.max(row.top, area.top);
      if (item && "message" in item && visible >= SEEN * Math.min(row.height, area.height))
        return item.message.timestamp;
    }
    return 0;
  }

  /** `isNews`: somebody has just written, and it shall not count as unread first. */
  function look(isNews = false): void {
    const shown = view();
    if (!shown || visibility.value !== "visible") return;
    seen = Math.max(seen, newestInSight(shown));
    if (isNews) report();
    else void reportSoon();
  }

  watch(visibility, () => look(true));
  onScopeDispose(report);
  return look;
}
