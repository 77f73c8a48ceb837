/** Loads more messages at both ends of the list before the user gets there. */
import { onScopeDispose, type Ref } from "vue";
import { useChatStore } from "#entities/chat/store/index";
import { sleep } from "#shared/lib/async/timeout";
import type { ScrollAnchor } from "./scrollAnchor";

const AHEAD = 2000;
const RETRY_MS = 3000;
const GAP_TIMEOUT_MS = 3000;
const GAP_CHECK_MS = 100;

interface Ends {
  hasOlder: Ref<boolean>;
  hasNewer: Ref<boolean>;
}

/** `drawn` resolves when the loaded messages are rendered. Call the result whenever the list was scrolled or has changed. */
export function useHistoryPages(
  scroller: () => HTMLElement,
  anchor: () => ScrollAnchor,
  drawn: () => Promise<unknown>,
  { hasOlder, hasNewer }: Ends,
) {
  const chat = useChatStore();
  const { timeline } = chat;
  const isGapRead = () => chat.getReadMarker(chat.activeRoomId ?? "") > (timeline.messages.at(-1)?.timestamp ?? 0);
  let isEnded = false;
  onScopeDispose(() => (isEnded = true));

  function pager(isWanted: () => boolean, load: () => Promise<void>) {
    let isLoading = false;
    return async () => {
      if (isLoading || !isWanted()) return;
      isLoading = true;
      while (!isEnded && isWanted()) {
        const shown = timeline.messages;
        await load();
        await drawn();
        if (isEnded) return;
        anchor().settle();
        if (shown === timeline.messages && !isEnded && isWanted()) await sleep(RETRY_MS); // the server can't be reached now
      }
      isLoading = false;
    };
  }

  const older = pager(
    () => hasOlder.value && (!timeline.messages.length || scroller().scrollTop < AHEAD),
    () => timeline.loadOlder(),
  );
  /** The store fills a gap before the newest messages by itself. If that takes long, the list goes on behind the gap. */
  async function waitForGap(): Promise<void> {
    const isWaiting = () => !isEnded && anchor().isAtEnd.value && timeline.isOpenEnded && hasNewer.value;
    for (let waited = 0; waited < GAP_TIMEOUT_MS && isWaiting() && !isGapRead(); waited += GAP_CHECK_MS)
      await sleep(GAP_CHECK_MS);
    if (isWaiting()) await timeline.showNewest();
  }
  const newer = pager(
    () => hasNewer.value && anchor().fromEnd() < AHEAD,
    () => (anchor().isAtEnd.value && timeline.isOpenEnded ? waitForGap() : timeline.loadNewer()),
  );
  return () => {
    void older();
    void newer();
  };
}
