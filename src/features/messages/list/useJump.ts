import { ref } from "vue";
import { useChatStore } from "#entities/chat/store/index";
import { useTranslator } from "#shared/i18n/index";
import { useToast } from "#shared/lib/toast";

const SPINNER_MS = 300;
const COLOUR_MS = 2000;

const colour = (row: Element) =>
  row.animate([{ background: "var(--ink-soft)" }, { background: "var(--ink-soft)", offset: 0.6 }, {}], {
    duration: COLOUR_MS,
    pseudoElement: "::before",
  });

/** Brings a message into view, wherever it is. `show` centres its row and gives it; nothing when it is not in the list. */
export function useJump(show: (id: string) => Element | undefined, drawn: () => Promise<unknown>) {
  const { timeline } = useChatStore();
  const { toast } = useToast();
  const { t } = useTranslator();
  const isSlow = ref(false);
  let latest = 0;

  /** Resolves to whether it is there. */
  async function jumpTo(id: string): Promise<boolean> {
    const jump = ++latest;
    let row = show(id);
    if (!row) {
      const spinner = setTimeout(() => (isSlow.value = jump === latest), SPINNER_MS);
      const result = await timeline.showAround(id);
      clearTimeout(spinner);
      if (jump !== latest) return false; // the reader wants another one by now
      isSlow.value = false;
      await drawn();
      row = result === "shown" ? show(id) : undefined;
      if (!row) toast(t(result === "unreachable" ? "errors.networkBlocked" : "chat.messageNotFound"), "error");
    }
    if (row) colour(row);
    return !!row;
  }
  return { jumpTo, isSlow };
}
