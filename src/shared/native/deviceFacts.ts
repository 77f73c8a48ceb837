/** What the phone shell tells about itself and the phone. */
import { isNative } from "./platform";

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
