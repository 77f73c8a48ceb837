/** Runs at the start of each page of the older client. */
import { startSplashScreen } from "./splashScreen";

/** Sends a "dragout" event to elements that a dragged file has left. Browsers have no such event. */
function sendDragOutEvents(): void {
  let current: Element | null = null;
  const update = (target: Element | null) => {
    if (target === current) return;
    for (let left = current; left && !left.contains(target); left = left.parentElement)
      left.dispatchEvent(new Event("dragout"));
    current = target;
  };
  // in the capture phase, since a drop zone may stop the event
  document.addEventListener("dragover", ({ target }) => update(target as Element), true);
  document.addEventListener("drop", () => update(null), true);
  document.addEventListener("dragleave", ({ relatedTarget }) => relatedTarget || update(null), true);
}

interface Library {
  browser?: Record<string, boolean>;
}

/** Pages read the browser's name from jQuery, whose newer versions don't provide it. */
function setBrowserName(): void {
  const { jQuery } = globalThis as { jQuery?: Library };
  if (!jQuery) return;
  const agent = navigator.userAgent.toLowerCase();
  const has = (name: string) => agent.includes(name);
  jQuery.browser ??= {
    mozilla: has("mozilla") && !has("webkit"),
    webkit: has("webkit"),
    opera: has("opera"),
    msie: has("msie"),
  };
}

export function startPage(): void {
  sendDragOutEvents();
  if (document.readyState === "loading") addEventListener("DOMContentLoaded", setBrowserName, { once: true });
  else setBrowserName();
  startSplashScreen();
}
