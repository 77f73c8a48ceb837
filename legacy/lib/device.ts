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

/** The browser's name as it writes it itself. */
export const GetBrowser = (): string =>
  /(opera|chrome|safari|firefox|msie)\/?\s*[.\d]+/i.exec(navigator.userAgent)?.[1] ?? navigator.appName;

/** The site marks its root element once, before it shows anything. */
const marks: Record<string, boolean> = {};
const isMarked = (name: string) => (marks[name] ??= document.documentElement.classList.contains(name));
export const isMobile = (): boolean => isMarked("mobile");
export const isTablet = (): boolean => isMobile() || isMarked("tablet");

export const clickAction = (): string => "click";
