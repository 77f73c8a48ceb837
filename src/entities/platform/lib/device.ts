/** Detects the kind of device and the shell that the page runs in. */

/** Globals by which the page recognises a shell. */
interface ShellGlobals {
  /** The phone shell, and the older client's desktop shell. */
  cordova?: unknown;
  _Desktop?: unknown;
  device?: { platform?: string };
  _device?: { television?: () => boolean };
}

const APPLE = ["iPad Simulator", "iPhone Simulator", "iPod Simulator", "iPad", "iPhone", "iPod"];
const page = globalThis as ShellGlobals;

export const isInOlderShell = (): boolean => Boolean(page.cordova || page._Desktop);

export function isios(): boolean {
  const { cordova, device } = page;
  if (cordova && device?.platform === "iOS") return true;
  // a tablet that presents itself as a desktop computer still has a touch screen
  return APPLE.includes(navigator.platform) || (navigator.userAgent.includes("Mac") && "ontouchend" in document);
}

export const istelevision = (): boolean => Boolean(page.cordova && page._device?.television?.());

/** Whether the page was started from the home screen. */
export const isInStandaloneMode = (): boolean =>
  Boolean(globalThis.navigator && (navigator as { standalone?: boolean }).standalone);

/** The device's natural orientation. */
export function getbaseorientation(): "portrait" | "landscape" {
  const { angle, type } = globalThis.screen?.orientation ?? { angle: 0, type: "portrait-primary" };
  const isTurned = Math.round(angle / 90) % 2 !== 0;
  return type.startsWith("landscape") === isTurned ? "portrait" : "landscape";
}
