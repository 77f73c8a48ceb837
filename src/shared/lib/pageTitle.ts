/**
 * `v-page-title` on the heading of a page: when a page comes or goes, the button that was pressed for it often goes as well,
 * and the focus with it. Screen readers then go on at the title of what is open, not at the top of the document.
 */
import type { ObjectDirective } from "vue";

/** As long as a page slides in: `--time-page`. It can't have the focus before. */
const OPENING_MS = 250;

/** The newest last. */
const titles: HTMLElement[] = [];

/** Who has the focus keeps it, and a page that the browser itself has opened is read from its start anyway. */
function takeLostFocus(): void {
  const isLost = !document.activeElement || document.activeElement.matches("body, [inert] *");
  if (!isLost || !navigator.userActivation?.hasBeenActive) return;
  titles.findLast((title) => !title.closest("[inert]"))?.focus({ preventScroll: true });
}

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
