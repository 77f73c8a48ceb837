/** The page's one short notice. `Toast`, which the root component mounts, shows it. */
import { ref, shallowRef } from "vue";

export type ToastType = "info" | "success" | "error";
/** A button in the notice: what can be done about it. */
export interface ToastAction {
  label: string;
  run(): void;
}

const message = ref("");
const type = ref<ToastType>("info");
const action = shallowRef<ToastAction>();
const show = ref(false);
let timer: ReturnType<typeof setTimeout> | undefined;

/** Shows a notice for `ms`; it replaces the one before. */
function toast(text: string, kind: ToastType = "info", ms = 3000, offer?: ToastAction): void {
  clearTimeout(timer);
  message.value = text;
  type.value = kind;
  action.value = offer;
  show.value = true;
  timer = setTimeout(close, ms);
}

function close(): void {
  clearTimeout(timer);
  show.value = false;
}

export const useToast = () => ({ message, type, action, show, toast, close });
