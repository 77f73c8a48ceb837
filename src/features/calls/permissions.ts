import { shallowRef } from "vue";
import { systemCalls } from "#shared/native/systemCalls";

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

/** Phones have questions of their own. Gives whether the camera may be used as well. */
export async function ensurePhonePermissions(withVideo: boolean): Promise<boolean> {
  if (!(await systemCalls.requestAudioPermission()).granted) throw new PermissionDeniedError("microphone");
  const unknown = { available: true, hasInput: true, conflicting: [] };
  const { available, hasInput, conflicting } = await systemCalls.probeAudioAvailability().catch(() => unknown);
  if (!available)
    throw new PermissionDeniedError("microphone", hasInput ? "audio_source_busy" : "no_input_device", conflicting);
  return withVideo && (await systemCalls.requestCameraPermission()).granted;
}
