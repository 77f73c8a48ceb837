/** Information about the phone and its shell. */
import { isAndroid, isIOS, isNative } from "./platform";

/** Both are empty outside the phone shell, and in older shells. */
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

/** The phone's properties at the last start, for the page "About" and for support. They are never sent. */
export interface DeviceTelemetry {
  /** Milliseconds since 1970. */
  collectedAt: number;
  platform: string;
  /** On iOS the version of the system, which includes the web view. */
  webViewVersion: string | null;
  webViewMajor: number | null;
  webViewState: string | null;
  /** On iOS the version of iOS. */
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

/** The chat database of each account stores the `DeviceTelemetry` under this key, as JSON. */
export const DEVICE_RECORD = "device_telemetry";
