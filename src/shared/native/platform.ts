/** The platform that runs the page: a browser, the desktop shell, or the phone shell on Android or iOS. */
import { Capacitor } from "@capacitor/core";
import { getDesktopBridge } from "./desktop";

export const isNative = Capacitor.isNativePlatform();
export const isAndroid = isNative && Capacitor.getPlatform() === "android";
export const isIOS = isNative && Capacitor.getPlatform() === "ios";
export const isDesktopShell = getDesktopBridge()?.isDesktop === true;
export const isWeb = !isNative && !isDesktopShell;
export const isTorCapable = isAndroid || isDesktopShell;
const userAgent = isWeb ? (globalThis.navigator?.userAgent ?? "") : "";
export const isAndroidBrowser = /android/i.test(userAgent);
export const isPhoneBrowser = isAndroidBrowser || /iphone|ipad|ipod/i.test(userAgent);
export const platformName = isAndroid ? "android" : isIOS ? "ios" : isDesktopShell ? "desktop" : "web";
