/** Which host runs the page: an ordinary browser, the desktop shell, or the phone shell on Android or iOS. Fixed at start. */
import { Capacitor } from "@capacitor/core";

/** What the desktop shell lends the page. */
export interface DesktopBridge {
  isDesktop: boolean;
  /** "darwin" on macOS. */
  platform: string;
  onDeepLink?(listener: (url: string) => void): void;
  setBadgeCount?(count: number): void;
  /** Asks where to save; settles when that is done. */
  saveFile?(name: string, bytes: ArrayBuffer): Promise<void>;
  /** Brings the window back from the tray or behind others. */
  showWindow?(): void;
  minimize?(): void;
  /** Restores the window when it is maximized. */
  maximize?(): void;
  close?(): void;
  onMaximized?(listener: () => void): void;
  onUnmaximized?(listener: () => void): void;
}

declare global {
  var desktopShell: DesktopBridge | undefined;
}

export const getDesktopBridge = (): DesktopBridge | undefined => globalThis.desktopShell;

export const isNative = Capacitor.isNativePlatform();
export const isAndroid = isNative && Capacitor.getPlatform() === "android";
export const isIOS = isNative && Capacitor.getPlatform() === "ios";
export const isDesktopShell = getDesktopBridge()?.isDesktop === true;
export const isWeb = !isNative && !isDesktopShell;
export const isTorCapable = isAndroid || isDesktopShell;
export const isAndroidBrowser = isWeb && /android/i.test(globalThis.navigator?.userAgent ?? "");
export const platformName = isAndroid ? "android" : isIOS ? "ios" : isDesktopShell ? "desktop" : "web";
