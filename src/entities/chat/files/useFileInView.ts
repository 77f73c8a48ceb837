import { computed, onWatcherCleanup, watch, type Ref } from "vue";
import type { DisplayMessage } from "#entities/chat/types";
import { fileOf } from "./fileOf";

const MARGIN = "400px";

/** The file of the message that a component shows in `area`. It may load automatically once that is near the viewport. */
export function useFileInView(getMessage: () => DisplayMessage, area: Readonly<Ref<HTMLElement | null>>) {
  const file = computed(() => fileOf(getMessage()));
  watch([area, file], ([element, shown]) => {
    if (!element) return;
    let leave: (() => void) | undefined;
    const handleEntries = (entries: IntersectionObserverEntry[]) => {
      leave?.();
      leave = entries.at(-1)!.isIntersecting ? shown.enterView() : undefined;
    };
    const observer = new IntersectionObserver(handleEntries, { rootMargin: MARGIN, scrollMargin: MARGIN });
    observer.observe(element);
    onWatcherCleanup(() => {
      observer.disconnect();
      leave?.();
    });
  });
  return file;
}
