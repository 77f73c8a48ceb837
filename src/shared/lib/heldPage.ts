import { useEventListener } from "@vueuse/core";
import { isDesktopShell } from "#shared/native/platform";

/** The browser asks before it leaves a page that alone has something. Gives what ends that. */
export const holdPage = (isNeeded: () => unknown) =>
  useEventListener(window, "beforeunload", (event) => {
    if (!isDesktopShell && isNeeded()) event.preventDefault(); // that asks nothing: its window would not close at all
  });
