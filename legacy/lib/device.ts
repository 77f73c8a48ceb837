/** Detects the operating system, the browser and the type of device. */
type System = "windows" | "macos" | "ios" | "unix" | "linux" | "android";

/** `appVersion` may contain several of these names. The last one in this list is right. */
const SYSTEMS: [mark: string, system: System][] = [
  ["Win", "windows"],
  ["Mac", "macos"],
  ["iPhone", "ios"],
  ["X11", "unix"],
  ["Linux", "linux"],
  ["Android", "android"],
];

export const os = (): System | null => SYSTEMS.findLast(([mark]) => navigator.appVersion.includes(mark))?.[1] ?? null;

/** The browser's name as in its user agent. */
export const GetBrowser = (): string =>
  /(opera|chrome|safari|firefox|msie)\/?\s*[.\d]+/i.exec(navigator.userAgent)?.[1] ?? navigator.appName;

/** The site sets these classes of the root element once, before it renders anything. */
const cachedClasses: Record<string, boolean> = {};
const hasRootClass = (name: string) => (cachedClasses[name] ??= document.documentElement.classList.contains(name));
export const isMobile = (): boolean => hasRootClass("mobile");
export const isTablet = (): boolean => isMobile() || hasRootClass("tablet");

export const clickAction = (): string => "click";
