/** What the phone shell tells about itself and the phone. */
import { isNative } from "./platform";

/** Nothing outside the phone shell, and where an older shell doesn't tell. */
export async function readAppVersion(): Promise<string> {
  if (!isNative) return "";
  const { App } = await import("@capacitor/app");
  return App.getInfo().then(
    ({ version }) => version,
    () => "",
  );
}

export async function readDeviceFacts() {
  const { Device } = await import("@capacitor/device");
  return Device.getInfo();
}
