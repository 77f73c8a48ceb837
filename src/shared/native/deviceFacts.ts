/** What the phone shell tells about itself and the phone. */
import { isAndroid, isIOS, isNative } from "./platform";

/** Nothing outside the phone shell, and where an older shell doesn't tell. */
export async function readAppInfo(): Promise<{ version: string; build: string }> {
  const nothing = { version: "", build: "" };
  if (!isNative) return nothing;
  const { App } = await import("@capacitor/app");
  return App.getInfo().catch(() => nothing);
}

export const readAppVersion = async (): Promise<string> => (await readAppInfo()).version;

export async function readDeviceFacts() {
  const { Device } = await import("@capacitor/device");
  return Device.getInfo();
}

/** What the phone was at the last start: for "About", and for whoever looks into a problem. It is sent nowhere. */
export interface DeviceTelemetry {
  /** Milliseconds since 1970. */
  collectedAt: number;
  platform: string;
  /** On iOS that of the system, whose part the web view is. */
  webViewVersion: string | null;
  webViewMajor: number | null;
  webViewState: string | null;
  /** Of iOS, too. */
  androidVersion: string | null;
  androidSdk: number | null;
  deviceModel: string;
  deviceManufacturer: string;
  screenWidth: number;
  screenHeight: number;
  screenDpr: number;
}

export async function collectTelemetry(): Promise<DeviceTelemetry> {
  const facts = await readDeviceFacts();
  const webViewVersion = (isIOS ? facts.osVersion : isAndroid && facts.webViewVersion) || null;
  return {
    collectedAt: Date.now(),
    platform: facts.platform,
    webViewVersion,
    webViewMajor: parseInt(webViewVersion ?? "") || null,
    webViewState: isIOS ? `WKWebView (iOS ${facts.osVersion || "unknown"})` : null,
    androidVersion: facts.osVersion || null,
    androidSdk: facts.androidSDKVersion ?? null,
    deviceModel: facts.model || "unknown",
    deviceManufacturer: facts.manufacturer || "unknown",
    screenWidth: screen.width,
    screenHeight: screen.height,
    screenDpr: devicePixelRatio,
  };
}

/** Under which the chat database of each account keeps it, as JSON. */
export const DEVICE_RECORD = "device_telemetry";
