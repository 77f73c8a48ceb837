import { shallowRef } from "vue";

/** Why there is no call: the device cannot be used. */
export interface PermissionDeniedInfo {
  device: "microphone" | "camera";
  reason: "denied" | "audio_source_busy" | "no_input_device";
  /** Names of the applications that hold the microphone, where the device tells. */
  conflicting: string[];
}

/** Set when a call failed for it. Whoever shows it sets it back to null. */
export const permissionDeniedInfo = shallowRef<PermissionDeniedInfo | null>(null);

export class PermissionDeniedError extends Error {
  override name = "PermissionDeniedError";

  constructor(
    readonly device: PermissionDeniedInfo["device"],
    readonly reason: PermissionDeniedInfo["reason"] = "denied",
    readonly conflicting: string[] = [],
  ) {
    super(`Permission denied: ${device}`);
  }
}
