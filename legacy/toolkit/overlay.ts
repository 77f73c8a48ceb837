import { makeid, rifticker } from "../lib/index";

const HIDE_TIMEOUT_MS = 7000;

/** `globalpreloaderid` identifies the call that currently shows the overlay. */
const page = globalThis as { globalpreloaderid?: string | null };

/** Covers the page with a loading indicator. It is hidden after a timeout if the caller forgets to, unless `stays` is set. */
export function globalpreloader(isShown = false, isDark = false, stays = false): void {
  if (!globalThis.window) return;
  rifticker.add(() => {
    const classes = document.getElementById("globalpreloader")?.classList;
    classes?.toggle("dark", isDark);
    classes?.toggle("show", isShown);
    const id = isShown ? makeid() : null;
    page.globalpreloaderid = id;
    if (id && !stays) setTimeout(() => page.globalpreloaderid === id && globalpreloader(false), HIDE_TIMEOUT_MS);
  });
}
