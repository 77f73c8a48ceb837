/** The kind of device and shell that the page runs in. */
interface Marks {
  /** The phone shell, and the older client's desktop shell. */
  cordova?: unknown;
  _Desktop?: unknown;
  device?: { platform?: string };
  _device?: { television?: () => boolean };
}

const APPLE = ["iPad Simulator", "iPhone Simulator", "iPod Simulator", "iPad", "iPhone", "iPod"];
const marks = () => globalThis as Marks;

export const isInOlderShell = (): boolean => Boolean(marks().cordova || marks()._Desktop);

export function isios(): boolean {
  const { cordova, device } = marks();
  if (cordova && device?.platform === "iOS") return true;
  // a tablet that presents itself as a desktop computer still has a touch screen
  return APPLE.includes(navigator.platform) || (navigator.userAgent.includes("Mac") && "ontouchend" in document);
}

export const istelevision = (): boolean => Boolean(marks().cordova && marks()._device?.television?.());

/** Whether the page was started from the home screen. */
export const isInStandaloneMode = (): boolean =>
  Boolean(globalThis.navigator && (navigator as { standalone?: boolean }).standalone);

/** The device's natural orientation. */
export function getbaseorientation(): "portrait" | "landscape" {
  const { angle, type } = globalThis.screen?.orientation ?? { angle: 0, type: "portrait-primary" };
  const isTurned = Math.round(angle / 90) % 2 !== 0;
  return type.startsWith("landscape") === isTurned ? "portrait" : "landscape";
}
