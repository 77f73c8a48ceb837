import { getCurrentScope, onScopeDispose } from "vue";
import { isDesktopShell } from "#shared/native/platform";

/** The browser asks before it leaves a page that alone has something. Gives what ends that. */
export function warnBeforeUnload(isNeeded: () => unknown): () => void {
  const ask = (event: Event) => {
    if (!isDesktopShell && isNeeded()) event.preventDefault(); // that asks nothing: its window would not close at all
  };
  const end = () => removeEventListener("beforeunload", ask);
  addEventListener("beforeunload", ask);
  if (getCurrentScope()) onScopeDispose(end);
  return end;
}
