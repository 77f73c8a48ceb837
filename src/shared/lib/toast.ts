/** The page's one short notice. `Toast`, which the root component mounts, shows it. */
import { ref } from "vue";

export type ToastType = "info" | "success" | "error";

const message = ref("");
const type = ref<ToastType>("info");
const show = ref(false);
let timer: ReturnType<typeof setTimeout> | undefined;

/** Shows a notice for `ms`; it replaces the one before. */
function toast(text: string, kind: ToastType = "info", ms = 3000): void {
  clearTimeout(timer);
  message.value = text;
  type.value = kind;
  show.value = true;
  timer = setTimeout(close, ms);
}

function close(): void {
  clearTimeout(timer);
  show.value = false;
}

export const useToast = () => ({ message, type, show, toast, close });
