import { useTimeoutFn } from "@vueuse/core";
import { ref } from "vue";
import { translate } from "#shared/i18n/index";
import { copyToClipboard } from "./clipboard";
import { useToast } from "./toast";

/** Copies a text, and says for two seconds that it has. */
export function useCopy() {
  const isCopied = ref(false);
  const { start } = useTimeoutFn(() => (isCopied.value = false), 2000, { immediate: false });

  async function copy(text: string): Promise<boolean> {
    try {
      await copyToClipboard(text);
    } catch {
      useToast().toast(translate("chat.copyFailed"), "error");
      return false;
    }
    isCopied.value = true;
    start();
    return true;
  }
  return { isCopied, copy };
}
