import { makeid, rifticker } from "../lib/index";

const PATIENCE_MS = 7000;

/** `globalpreloaderid` names the call that shows the overlay now. */
const page = globalThis as { globalpreloaderid?: string | null };

/** Covers the page while something is under way. Who doesn't hide it again may forget it, unless it shall stay. */
export function globalpreloader(isShown = false, isDark = false, stays = false): void {
  if (!globalThis.window) return;
  rifticker.add(() => {
    const classes = document.getElementById("globalpreloader")?.classList;
    classes?.toggle("dark", isDark);
    classes?.toggle("show", isShown);
    const id = isShown ? makeid() : null;
    page.globalpreloaderid = id;
    if (id && !stays) setTimeout(() => page.globalpreloaderid === id && globalpreloader(false), PATIENCE_MS);
  });
}
