/** The audio device of a call on a phone. */
import { ref } from "vue";
import { sleep } from "#shared/lib/async/timeout";
import { type AudioRoutes, type NativeAudioDeviceType, systemCalls } from "./systemCalls";

/** Another application may need a moment to release the audio. */
const RETRY_DELAYS_MS = [150, 400, 800];

const warn = (what: string) => (error: unknown) => console.warn(`[NativeCallBridge] ${what} failed:`, error);

/** The current `NativeAudioDeviceType`. Empty until the phone reports one. */
export const audioRoute = ref("");

let attempt = new AbortController();

/** Retries until it succeeds, the retries are used up, or the call ends. */
export async function startAudioRouting(callType: "voice" | "video"): Promise<void> {
  attempt.abort();
  const { signal } = (attempt = new AbortController());
  audioRoute.value = "";
  for (const delay of [...RETRY_DELAYS_MS, undefined]) {
    try {
      return await systemCalls.startAudioRouting({ callType });
    } catch (error) {
      warn("startAudioRouting")(error);
    }
    if (delay === undefined) return;
    await sleep(delay, signal).catch(() => {});
    if (signal.aborted) return;
  }
}

export async function stopAudioRouting(): Promise<void> {
  attempt.abort();
  await systemCalls.stopAudioRouting().catch(warn("stopAudioRouting"));
}

export async function setAudioRoute(type: NativeAudioDeviceType): Promise<void> {
  const before = audioRoute.value;
  audioRoute.value = type;
  await systemCalls.setAudioDevice({ type }).catch((error: unknown) => {
    warn("setAudioDevice")(error);
    audioRoute.value = before;
  });
}

/** Keeps `audioRoute` up to date. Returns a function that stops this. */
export function followAudioRoute(): () => void {
  const update = ({ active }: AudioRoutes) => {
    if (active) audioRoute.value = active.toLowerCase();
  };
  systemCalls.getAudioDevices().then(update).catch(warn("getAudioDevices"));
  const listening = systemCalls.addListener("audioDevicesChanged", update);
  listening.catch(warn("audioDevicesChanged"));
  return () => void listening.then((subscription) => subscription.remove()).catch(() => {});
}

/** Recognises the type of an output device by the label that the web view gives it. */
export function classifyOutputDevice(label: string): NativeAudioDeviceType {
  const name = label.trim().toLowerCase();
  if (/bluetooth|блютуз/.test(name)) return "bluetooth";
  if (/headset|headphone|wired|usb|гарнитур|наушник/.test(name)) return "wired_headset";
  if (/speakerphone/.test(name)) return "speaker";
  return /speaker|динамик|громк/.test(name) && !/телефон|phone|ухо/.test(name) ? "speaker" : "earpiece";
}
