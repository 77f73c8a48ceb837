/**
 * Moves the focus when the focused element disappears, for example because its page was closed. Screen readers then continue at the
 * title of the open page, or nearby, not at the top of the document.
 */
import { onScopeDispose, type ObjectDirective } from "vue";
import { useEventListener } from "./eventListener";

/** How long a page slides in, see `--time-page`. It can't be focused before. */
const OPENING_MS = 250;
/** A button that is disabled so soon after a click was disabled by that click. */
const CLICK_MS = 100;

/** The newest page's title last. */
const titles: HTMLElement[] = [];

const isUsable = (element: HTMLElement) => element.isConnected && !element.closest("[inert]");
const focus = (element?: HTMLElement) => element?.focus({ preventScroll: true });

/**
 * Whether no usable element has the focus. Before the user has done anything, that is right: screen readers read a page that the
 * browser has just opened from its start.
 */
const isLost = () =>
  (!document.activeElement || document.activeElement.matches("body, [inert] *")) &&
  !!navigator.userActivation?.hasBeenActive;

const takeLostFocus = () => isLost() && focus(titles.findLast(isUsable));

/** The directive `v-page-title`, for the heading of a page. */
export const vPageTitle: ObjectDirective<HTMLElement> = {
  mounted(title) {
    title.tabIndex = -1;
    title.style.outline = "none"; // a ring would look like a button's
    titles.push(title);
    setTimeout(takeLostFocus, OPENING_MS);
  },
  unmounted(title) {
    titles.splice(titles.indexOf(title), 1);
    setTimeout(takeLostFocus, OPENING_MS);
  },
};

/** For buttons that disappear when they are clicked, or are disabled while their action runs. */
export function useLostFocus(): void {
  /** The element that was focused last. */
  let element: HTMLElement;
  /** Its ancestors, the innermost first. */
  let ancestors: HTMLElement[];
  let clickedAt = 0;
  /** The element's own click has disabled it. It will be enabled again, so the focus waits for it. */
  let isBusy = false;

  function restoreFocus(): void {
    if (!isLost()) return;
    const isDisabled = element.isConnected && element.matches(":disabled");
    if (isDisabled && isBusy) return;
    if (!isDisabled && element.checkVisibility()) return focus(element);
    for (const ancestor of ancestors.filter(isUsable)) {
      const target = ancestor.matches("[tabindex]")
        ? ancestor
        : titles.findLast((title) => ancestor.contains(title) && isUsable(title));
      if (target) return focus(target);
    }
  }
  const restoreSoon = () => void setTimeout(restoreFocus, OPENING_MS);
  const visibility = new ResizeObserver(() => element.checkVisibility() || restoreSoon());
  const disabling = new MutationObserver(() => {
    isBusy = performance.now() - clickedAt < CLICK_MS;
    restoreSoon();
  });
  function stop(): void {
    visibility.disconnect();
    disabling.disconnect();
  }
  useEventListener(document, "click", () => (clickedAt = performance.now()), true); // runs before the click disables the button
  useEventListener(document, "focusin", ({ target }) => {
    stop();
    element = target as HTMLElement;
    ancestors = [];
    for (let parent = element.parentElement; parent; parent = parent.parentElement) ancestors.push(parent);
    visibility.observe(element);
    disabling.observe(element, { attributeFilter: ["disabled"] });
  });
  onScopeDispose(stop);
}
