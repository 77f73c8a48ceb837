/** Loads what lies beyond both ends of the list before the reader gets there. */
import { onScopeDispose, type Ref } from "vue";
import { useChatStore } from "#entities/chat/store/index";
import { sleep } from "#shared/lib/async/timeout";
import type { ScrollAnchor } from "./scrollAnchor";

const AHEAD = 2000;
const RETRY_MS = 3000;

interface Ends {
  hasOlder: Ref<boolean>;
  hasNewer: Ref<boolean>;
}

/** `drawn` resolves when the list shows what was loaded. The result is for every move and growth. */
export function useHistoryPages(
  scroller: () => HTMLElement,
  anchor: () => ScrollAnchor,
  drawn: () => Promise<unknown>,
  { hasOlder, hasNewer }: Ends,
) {
  const { timeline } = useChatStore();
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
        if (shown === timeline.messages && !isEnded && isWanted()) await sleep(RETRY_MS); // the server can't be asked now
      }
      isLoading = false;
    };
  }

  const older = pager(
    () => hasOlder.value && (!timeline.messages.length || scroller().scrollTop < AHEAD),
    () => timeline.loadOlder(),
  );
  // who follows the newest messages wants no gap filled first; who jumps away from them wants to stay there
  const newer = pager(
    () => hasNewer.value && anchor().fromEnd() < AHEAD,
    () => (anchor().isAtEnd.value && timeline.isOpenEnded ? timeline.showNewest() : timeline.loadNewer()),
  );
  return () => {
    void older();
    void newer();
  };
}
