/** The page's toast. `Toast.vue`, which the root component mounts, shows it. */
import { ref, shallowRef } from "vue";

export type ToastType = "info" | "success" | "error";
/** A button in the toast. */
export interface ToastAction {
  label: string;
  run(): void;
}

const message = ref("");
const type = ref<ToastType>("info");
const action = shallowRef<ToastAction>();
const show = ref(false);
let timer: ReturnType<typeof setTimeout> | undefined;
/** Shows the lasting toast again after another one. */
let showLasting: (() => void) | undefined;
const LASTING_DELAY_MS = 500;

function draw(text: string, kind: ToastType, button?: ToastAction): void {
  clearTimeout(timer);
  message.value = text;
  type.value = kind;
  action.value = button;
  show.value = true;
}

/** Shows a toast for `ms`. It replaces the previous one. */
function toast(text: string, kind: ToastType = "info", ms = 3000, button?: ToastAction): void {
  draw(text, kind, button);
  timer = setTimeout(close, ms);
}

function close(): void {
  clearTimeout(timer);
  show.value = false;
  if (showLasting) timer = setTimeout(() => showLasting?.(), LASTING_DELAY_MS);
}

/** Shows a toast until its button is pressed or the returned function is called. Other toasts replace it for their duration only. */
function lastingToast(text: string, kind: ToastType, button: ToastAction): () => void {
  const showThis = () => draw(text, kind, { label: button.label, run });
  function end(): void {
    if (showLasting !== showThis) return;
    showLasting = undefined;
    if (message.value === text) close();
  }
  function run(): void {
    end();
    button.run();
  }
  showLasting = showThis;
  showThis();
  return end;
}

export const useToast = () => ({ message, type, action, show, toast, lastingToast, close });
