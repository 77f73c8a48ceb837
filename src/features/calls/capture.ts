/** Captures microphone and camera before a call is placed or answered, and stops them at its end. */
import type { MatrixClient } from "matrix-js-sdk";
import type { MatrixCall } from "matrix-js-sdk/lib/webrtc/call";
import { SDPStreamMetadataPurpose } from "matrix-js-sdk/lib/webrtc/callEventTypes.js";
import { CallFeed } from "matrix-js-sdk/lib/webrtc/callFeed.js";
import { isNative } from "#shared/native/platform";
import { chosenDevice } from "./devices";
import { PermissionDeniedError, type PermissionDeniedInfo } from "./permissions";
import { ensurePhonePermissions } from "./phone/permissions";

const REASONS: Record<string, PermissionDeniedInfo["reason"]> = {
  NotAllowedError: "denied",
  NotFoundError: "no_input_device",
  OverconstrainedError: "no_input_device",
  NotReadableError: "audio_source_busy",
  AbortError: "audio_source_busy",
};

/** Falls back to the microphone alone when the camera can't be used. */
export async function captureFeed(client: MatrixClient, roomId: string, withVideo: boolean): Promise<CallFeed> {
  if (isNative) withVideo = await ensurePhonePermissions(withVideo);
  const handler = client.getMediaHandler();
  handler.restoreMediaSettings(chosenDevice("microphone"), chosenDevice("camera"));
  if (!(await handler.hasAudioDevice())) throw new PermissionDeniedError("microphone", "no_input_device");
  const stream = await handler
    .getUserMediaStream(true, withVideo)
    .catch((error: unknown) => {
      if (withVideo) return handler.getUserMediaStream(true, false);
      throw error;
    })
    .catch((error: unknown) => {
      const reason = error instanceof DOMException && REASONS[error.name];
      throw reason ? new PermissionDeniedError("microphone", reason) : error;
    });
  return new CallFeed({
    client,
    roomId,
    userId: client.getSafeUserId(),
    deviceId: client.getDeviceId() ?? undefined,
    stream,
    purpose: SDPStreamMetadataPurpose.Usermedia,
    audioMuted: false,
    videoMuted: false,
  });
}

/** Stops microphone and camera, also if the browser grants access to them only afterwards: the library would leave those on. */
export function stopCapturing(call: MatrixCall | null): void {
  if (!call) return;
  for (const stream of [call.localUsermediaStream, call.localScreensharingStream])
    stream?.getTracks().forEach((track) => track.stop());
  // Private in the library's types.
  const handler = (call as unknown as { client: MatrixClient }).client.getMediaHandler();
  handler.stopAllStreams(); // else the library would clone the stopped tracks for the next call
  const { getMediaStreamPromise: latest } = handler as unknown as { getMediaStreamPromise?: Promise<MediaStream> };
  latest?.then((stream) => handler.stopUserMediaStream(stream)).catch(() => {});
}
