/** Where the sound of a call goes on a phone. */
import { sleep } from "#shared/lib/timeout";
import { type AudioRoutes, type NativeAudioDeviceType, systemCalls } from "./systemCalls";

/** Another application may need a moment to let go of the sound. */
const RETRY_DELAYS_MS = [150, 400, 800];

let attempt = new AbortController();

export async function startAudioRouting(callType: "voice" | "video"): Promise<void> {
  attempt.abort();
  const { signal } = (attempt = new AbortController());
  for (const delay of [...RETRY_DELAYS_MS, undefined]) {
    try {
      return await systemCalls.startAudioRouting({ callType });
    } catch (error) {
      console.warn("[NativeCallBridge] startAudioRouting failed:", error);
    }
    if (delay === undefined) return;
    await sleep(delay, signal).catch(() => {});
    if (signal.aborted) return;
  }
}

export async function stopAudioRouting(): Promise<void> {
  attempt.abort();
  await systemCalls
    .stopAudioRouting()
    .catch((error: unknown) => console.warn("[NativeCallBridge] stopAudioRouting failed:", error));
}

export async function setAudioRoute(type: NativeAudioDeviceType): Promise<void> {
  await systemCalls
    .setAudioDevice({ type })
    .catch((error: unknown) => console.warn("[NativeCallBridge] setAudioDevice failed:", error));
}

/** Tells the route in use, now and after each change, until the result is called. */
export function followAudioRoute(listener: (active: string) => void): () => void {
  const tell = ({ active }: AudioRoutes) => active && listener(active.toLowerCase());
  const unknown = (error: unknown) => console.warn("[NativeCallBridge] audio route unknown:", error);
  systemCalls.getAudioDevices().then(tell).catch(unknown);
  const listening = systemCalls.addListener("audioDevicesChanged", tell);
  listening.catch(unknown);
  return () => void listening.then((subscription) => subscription.remove()).catch(() => {});
}

/** The kind of an output, by the name that the web view gives it. */
export function classifyOutputDevice(label: string): NativeAudioDeviceType {
  const name = label.trim().toLowerCase();
  if (/bluetooth|блютуз/.test(name)) return "bluetooth";
  if (/headset|headphone|wired|usb|гарнитур|наушник/.test(name)) return "wired_headset";
  if (/speakerphone/.test(name)) return "speaker";
  return /speaker|динамик|громк/.test(name) && !/телефон|phone|ухо/.test(name) ? "speaker" : "earpiece";
}
