/**
 * Where the focus goes when what had it goes away: a page with all that is in it, a button with its own press. Screen readers
 * then go on at the title of what is open, or nearby, not at the top of the document.
 */
import { onScopeDispose, type ObjectDirective } from "vue";
import { followEvent } from "./followEvent";

/** As long as a page slides in: `--time-page`. It can't have the focus before. */
const OPENING_MS = 250;
/** Within it, a press has set its button to work. */
const PRESS_MS = 100;

/** The newest last. */
const titles: HTMLElement[] = [];

const isUsable = (element: HTMLElement) => element.isConnected && !element.closest("[inert]");
const focus = (element?: HTMLElement) => element?.focus({ preventScroll: true });

/** Who has the focus keeps it, and a page that the browser itself has opened is read from its start anyway. */
const isLost = () =>
  (!document.activeElement || document.activeElement.matches("body, [inert] *")) &&
  !!navigator.userActivation?.hasBeenActive;

const takeLostFocus = () => isLost() && focus(titles.findLast(isUsable));

/** `v-page-title` on the heading of a page. */
export const vPageTitle: ObjectDirective<HTMLElement> = {
  mounted(title) {
    title.tabIndex = -1;
    title.style.outline = "none"; // it can't be pressed
    titles.push(title);
    setTimeout(takeLostFocus, OPENING_MS);
  },
  unmounted(title) {
    titles.splice(titles.indexOf(title), 1);
    setTimeout(takeLostFocus, OPENING_MS);
  },
};

/** For buttons that go away when they are pressed, or can't be pressed while they are at work. */
export function useLostFocus(): void {
  let element: HTMLElement;
  /** All that it stands in, from the inside out: a message, a dialog, the document. */
  let places: HTMLElement[];
  let pressedAt = 0;
  /** Its own press has just disabled it. It comes back after that, unlike what has nothing left to do. */
  let isAtWork = false;

  function goOnNearby(): void {
    if (!isLost()) return;
    const isDisabled = element.isConnected && element.matches(":disabled");
    if (isDisabled && isAtWork) return;
    if (!isDisabled && element.checkVisibility()) return focus(element);
    for (const place of places.filter(isUsable)) {
      const near = place.matches("[tabindex]")
        ? place
        : titles.findLast((title) => place.contains(title) && isUsable(title));
      if (near) return focus(near);
    }
  }
  const look = () => void setTimeout(goOnNearby, OPENING_MS);
  const size = new ResizeObserver(() => element.checkVisibility() || look());
  const work = new MutationObserver(() => {
    isAtWork = performance.now() - pressedAt < PRESS_MS;
    look();
  });
  function stop(): void {
    size.disconnect();
    work.disconnect();
  }
  followEvent(document, "click", () => (pressedAt = performance.now()), true); // before the press has disabled anything
  followEvent(document, "focusin", ({ target }) => {
    stop();
    element = target as HTMLElement;
    places = [];
    for (let place = element.parentElement; place; place = place.parentElement) places.push(place);
    size.observe(element);
    work.observe(element, { attributeFilter: ["disabled"] });
  });
  onScopeDispose(stop);
}
