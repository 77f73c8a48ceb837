/** `v-page-title` on a page's heading. */
import type { ObjectDirective } from "vue";

/** As long as a page slides in: `--time-page`. It can't have the focus before. */
const OPENING_MS = 250;

/**
 * The button that opened the page is gone, and the focus with it: screen readers go on at the title then, not at the top of
 * the document. Who has the focus keeps it, and a page that the browser itself has opened is read from its start anyway.
 */
export const vPageTitle: ObjectDirective<HTMLElement> = {
  mounted(title) {
    title.tabIndex = -1;
    title.style.outline = "none"; // it can't be pressed
    setTimeout(() => {
      const isLost = !document.activeElement || document.activeElement.matches("body, [inert] *");
      if (isLost && navigator.userActivation?.hasBeenActive) title.focus({ preventScroll: true });
    }, OPENING_MS);
  },
};
