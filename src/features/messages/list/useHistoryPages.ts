/** Loads more messages at both ends of the list before the user gets there. */
import { onScopeDispose, type Ref } from "vue";
import { useChatStore } from "#entities/chat/store/index";
import { sleep } from "#shared/lib/async/timeout";
import type { ScrollAnchor } from "./scrollAnchor";

const LOAD_AHEAD_PX = 2000;
const RETRY_MS = 3000;
const GAP_TIMEOUT_MS = 3000;
const GAP_CHECK_MS = 100;

interface Ends {
  hasOlder: Ref<boolean>;
  hasNewer: Ref<boolean>;
}

/** Call the result whenever the list was scrolled or has changed. */
export function useHistoryPages(
  scroller: () => HTMLElement,
  anchor: () => ScrollAnchor,
  whenRendered: () => Promise<unknown>,
  { hasOlder, hasNewer }: Ends,
) {
  const chat = useChatStore();
  const { timeline } = chat;
  const hasReadFurther = () => chat.getReadMarker(chat.activeRoomId ?? "") > (timeline.messages.at(-1)?.timestamp ?? 0);
  let isEnded = false;
  onScopeDispose(() => (isEnded = true));

  function createPager(isWanted: () => boolean, load: () => Promise<void>) {
    let isLoading = false;
    return async () => {
      if (isLoading || !isWanted()) return;
      isLoading = true;
      while (!isEnded && isWanted()) {
        const shown = timeline.messages;
        await load();
        await whenRendered();
        if (isEnded) return;
        anchor().settle();
        if (shown === timeline.messages && !isEnded && isWanted()) await sleep(RETRY_MS); // the server can't be reached now
      }
      isLoading = false;
    };
  }

  const loadOlder = createPager(
    () => hasOlder.value && (!timeline.messages.length || scroller().scrollTop < LOAD_AHEAD_PX),
    () => timeline.loadOlder(),
  );
  /**
   * The store fills a gap before the newest messages by itself. If that takes long, or the user has already read messages
   * after those in the list, the list skips the gap.
   */
  async function waitForGap(): Promise<void> {
    const isWaiting = () => !isEnded && anchor().isAtEnd.value && timeline.isOpenEnded && hasNewer.value;
    const isFilling = () => timeline.completeUntil < Infinity && !hasReadFurther(); // without a gap, the list is full
    for (let waited = 0; waited < GAP_TIMEOUT_MS && isWaiting() && isFilling(); waited += GAP_CHECK_MS)
      await sleep(GAP_CHECK_MS);
    if (isWaiting()) await timeline.showNewest();
  }
  const loadNewer = createPager(
    () => hasNewer.value && anchor().fromEnd() < LOAD_AHEAD_PX,
    () => (anchor().isAtEnd.value && timeline.isOpenEnded ? waitForGap() : timeline.loadNewer()),
  );
  return () => {
    void loadOlder();
    void loadNewer();
  };
}
