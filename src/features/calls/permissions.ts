import { shallowRef } from "vue";

/** Why a microphone or camera can't be used for a call. */
export interface PermissionDeniedInfo {
  device: "microphone" | "camera";
  reason: "denied" | "audio_source_busy" | "no_input_device";
  /** Names of the applications that use the microphone, if the device reports them. */
  conflicting: string[];
}

/** Set when a call fails for this reason. The dialog that shows it resets it to null. */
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
