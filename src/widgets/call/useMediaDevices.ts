/** The microphones, cameras and speakers of the device. The browser reveals their names once the permission is granted. */
import { useEventListener } from "@vueuse/core";
import { shallowRef } from "vue";
import { useTranslator, type TextKey } from "#shared/i18n/index";

/** The browser lists default devices twice: under one of these ids, and under their own. */
const DEFAULT_IDS = ["default", "communications"];
const UNNAMED: Record<MediaDeviceKind, string> = { audioinput: "Mic", videoinput: "Camera", audiooutput: "Speaker" };
const PHONE_SPEAKERS: Record<string, TextKey> = {
  "динамик телефона": "call.deviceLabel.earpiece",
  "phone speaker": "call.deviceLabel.earpiece",
  earpiece: "call.deviceLabel.earpiece",
  "default - phone speaker": "call.deviceLabel.earpiece",
  динамик: "call.deviceLabel.speakerphone",
  speakerphone: "call.deviceLabel.speakerphone",
  speaker: "call.deviceLabel.speakerphone",
  "default - speakerphone": "call.deviceLabel.speakerphone",
};

export function useMediaDevices() {
  const { t } = useTranslator();
  const all = shallowRef<MediaDeviceInfo[]>([]);

  async function enumerateDevices(): Promise<void> {
    try {
      all.value = await navigator.mediaDevices.enumerateDevices();
    } catch (error) {
      console.warn("[media-devices] enumerate error:", error);
    }
  }
  useEventListener(() => navigator.mediaDevices, "devicechange", enumerateDevices);

  const ofKind = (kind: MediaDeviceKind) =>
    all.value.filter((device) => device.kind === kind && !DEFAULT_IDS.includes(device.deviceId));

  function labelOf({ kind, label, deviceId }: MediaDeviceInfo): string {
    const key = kind === "audiooutput" && PHONE_SPEAKERS[label.trim().toLowerCase()];
    return key ? t(key) : label || `${UNNAMED[kind]} ${deviceId.slice(0, 4)}`;
  }

  /** Replaces an empty id, or one of `DEFAULT_IDS`, with the device's own id. */
  function realId(kind: MediaDeviceKind, id: string): string {
    if (id && !DEFAULT_IDS.includes(id)) return id;
    const chosen = all.value.find((device) => device.kind === kind && device.deviceId === (id || "default"));
    return ofKind(kind).find(({ groupId }) => groupId === chosen?.groupId)?.deviceId ?? "";
  }

  return { enumerateDevices, ofKind, labelOf, realId };
}
