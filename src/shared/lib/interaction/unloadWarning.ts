import { getCurrentScope, onScopeDispose } from "vue";
import { isDesktopShell } from "#shared/native/platform";

/** While `isNeeded` returns true, the browser asks before it leaves the page. Returns a function that stops this. */
export function warnBeforeUnload(isNeeded: () => unknown): () => void {
  const ask = (event: Event) => {
    if (!isDesktopShell && isNeeded()) event.preventDefault(); // the desktop shell doesn't ask: its window would not close at all
  };
  const end = () => removeEventListener("beforeunload", ask);
  addEventListener("beforeunload", ask);
  if (getCurrentScope()) onScopeDispose(end);
  return end;
}
