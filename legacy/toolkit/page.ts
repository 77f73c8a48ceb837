/** What begins on a page of the older client as soon as this is there. */
import { startSplashScreen } from "./splashScreen";

/** A file that is dragged leaves an element: all that it isn't over any more get the event "dragout". */
function tellDragOut(): void {
  let over: Element | null = null;
  const follow = (target: Element | null) => {
    if (target === over) return;
    for (let left = over; left && !left.contains(target); left = left.parentElement)
      left.dispatchEvent(new Event("dragout"));
    over = target;
  };
  // while capturing: a drop zone may keep the event for itself
  document.addEventListener("dragover", ({ target }) => follow(target as Element), true);
  document.addEventListener("drop", () => follow(null), true);
  document.addEventListener("dragleave", ({ relatedTarget }) => relatedTarget || follow(null), true);
}

interface Library {
  browser?: Record<string, boolean>;
}

/** Pages ask their document-scripting library for the browser; newer ones don't tell. */
function nameBrowser(): void {
  const { jQuery: library } = globalThis as { jQuery?: Library };
  if (!library) return;
  const agent = navigator.userAgent.toLowerCase();
  const has = (name: string) => agent.includes(name);
  library.browser ??= {
    mozilla: has("mozilla") && !has("webkit"),
    webkit: has("webkit"),
    opera: has("opera"),
    msie: has("msie"),
  };
}

export function startPage(): void {
  tellDragOut();
  if (document.readyState === "loading") addEventListener("DOMContentLoaded", nameBrowser, { once: true });
  else nameBrowser();
  startSplashScreen();
}
