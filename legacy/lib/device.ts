/** What kind of device shows the page. */
type System = "windows" | "macos" | "ios" | "unix" | "linux" | "android";

/** What the browser says of itself names several: the last of these counts. */
const SYSTEMS: [mark: string, system: System][] = [
  ["Win", "windows"],
  ["Mac", "macos"],
  ["iPhone", "ios"],
  ["X11", "unix"],
  ["Linux", "linux"],
  ["Android", "android"],
];

export const os = (): System | null => SYSTEMS.findLast(([mark]) => navigator.appVersion.includes(mark))?.[1] ?? null;

let hasTouchLayout: boolean | undefined;

/** The site marks its root element once, before it shows anything. */
export const isTablet = (): boolean =>
  (hasTouchLayout ??= ["mobile", "tablet"].some((name) => document.documentElement.classList.contains(name)));
