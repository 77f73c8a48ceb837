import { systemCalls } from "#shared/native/systemCalls";
import { PermissionDeniedError } from "../permissions";

export const mayUseCamera = async (): Promise<boolean> => (await systemCalls.requestCameraPermission()).granted;

/** Asks for the phone's own permissions. Returns whether the camera may be used as well. */
export async function ensurePhonePermissions(withVideo: boolean): Promise<boolean> {
  if (!(await systemCalls.requestAudioPermission()).granted) throw new PermissionDeniedError("microphone");
  const assumed = { available: true, hasInput: true, conflicting: [] };
  const { available, hasInput, conflicting } = await systemCalls.probeAudioAvailability().catch(() => assumed);
  if (!available)
    throw new PermissionDeniedError("microphone", hasInput ? "audio_source_busy" : "no_input_device", conflicting);
  return withVideo && (await mayUseCamera());
}
