import { onScopeDispose, ref } from "vue";
import { useChatStore } from "#entities/chat/store/index";
import { useTranslator } from "#shared/i18n/index";
import { useToast } from "#shared/lib/page/toast";

const SPINNER_DELAY_MS = 300;
const HIGHLIGHT_MS = 2000;

/** The animated pseudo-element exists only while `data-found` is set. */
function highlight(row: HTMLElement): void {
  row.dataset.found = "";
  const keyframes = [{ background: "var(--ink-soft)" }, { background: "var(--ink-soft)", offset: 0.6 }, {}];
  const animation = row.animate(keyframes, { duration: HIGHLIGHT_MS, pseudoElement: "::before" });
  animation.onfinish = () => delete row.dataset.found;
}

/** Jumps to a message, loading it if necessary. `show` centres its row and returns it, or undefined if it is not in the list. */
export function useJump(show: (id: string) => HTMLElement | undefined, whenRendered: () => Promise<unknown>) {
  const { timeline } = useChatStore();
  const { toast } = useToast();
  const { t } = useTranslator();
  const isSlow = ref(false);
  let latest = 0;
  onScopeDispose(() => latest++); // no message about a failed jump after the chat was left

  /** Resolves to whether the message was found. */
  async function jumpTo(id: string): Promise<boolean> {
    const jump = ++latest;
    const isLatest = () => jump === latest;
    isSlow.value = false;
    let row = show(id);
    if (!row) {
      const spinner = setTimeout(() => (isSlow.value = isLatest()), SPINNER_DELAY_MS);
      const result = await timeline.showAround(id, isLatest);
      clearTimeout(spinner);
      if (!isLatest()) return false; // another jump has begun
      isSlow.value = false;
      await whenRendered();
      row = result === "shown" ? show(id) : undefined;
      if (!row) toast(t(result === "unreachable" ? "errors.networkBlocked" : "chat.messageNotFound"), "error");
    }
    if (row) highlight(row);
    return !!row;
  }
  return { jumpTo, isSlow };
}
