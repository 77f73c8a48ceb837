/** The ids of the microphone, camera and speaker that the user has chosen for calls. */
import { storeIfSpace } from "#shared/lib/storage/storageQuota";

const KEYS = {
  microphone: "merelin_call_audio_device",
  camera: "merelin_call_video_device",
  speaker: "merelin_call_output_device",
};
export type CallDevice = keyof typeof KEYS;

export const chosenDevice = (kind: CallDevice): string => localStorage.getItem(KEYS[kind]) ?? "";
export const rememberDevice = (kind: CallDevice, deviceId: string): void => void storeIfSpace(KEYS[kind], deviceId);
