/** Where the page runs. A mark that the page does not define counts as off. */
interface Marks {
  cordova?: unknown;
  device?: { platform?: string };
  _device?: { television?: () => boolean };
}

const APPLE = ["iPad Simulator", "iPhone Simulator", "iPod Simulator", "iPad", "iPhone", "iPod"];
const marks = () => globalThis as Marks;

export function isios(): boolean {
  const { cordova, device } = marks();
  if (cordova && device?.platform === "iOS") return true;
  // a tablet that presents itself as a desktop computer still has a touch screen
  return APPLE.includes(navigator.platform) || (navigator.userAgent.includes("Mac") && "ontouchend" in document);
}

export const istelevision = (): boolean => Boolean(marks().cordova && marks()._device?.television?.());

/** True for a page that was started from the home screen. */
export const isInStandaloneMode = (): boolean =>
  Boolean(globalThis.navigator && (navigator as { standalone?: boolean }).standalone);
