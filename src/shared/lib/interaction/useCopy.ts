import { useTimeoutFn } from "@vueuse/core";
import { ref } from "vue";
import { copyText } from "./clipboard";

/** Copies a text. `isCopied` stays true for two seconds. */
export function useCopy(work = (text: string) => copyText(text, null)) {
  const isCopied = ref(false);
  const { start } = useTimeoutFn(() => (isCopied.value = false), 2000, { immediate: false });

  async function copy(text: string): Promise<boolean> {
    start();
    return (isCopied.value = await work(text));
  }
  return { isCopied, copy };
}
