import { computed, onWatcherCleanup, watch, type Ref } from "vue";
import type { DisplayMessage } from "#entities/chat/types";
import { fileOf } from "./fileOf";

const NEAR = "400px";

/** The file of the message that a component shows in `area`. What may load unsolicited is loaded once that is near the view. */
export function useFileInView(getMessage: () => DisplayMessage, area: Readonly<Ref<HTMLElement | null>>) {
  const file = computed(() => fileOf(getMessage()));
  watch([area, file], ([element, shown]) => {
    if (!element) return;
    let leave: (() => void) | undefined;
    const note = (entries: IntersectionObserverEntry[]) => {
      leave?.();
      leave = entries.at(-1)!.isIntersecting ? shown.enterView() : undefined;
    };
    const observer = new IntersectionObserver(note, { rootMargin: NEAR, scrollMargin: NEAR });
    observer.observe(element);
    onWatcherCleanup(() => {
      observer.disconnect();
      leave?.();
    });
  });
  return file;
}
