/** Switches microphone, camera and shared screen during a call, so that the other side gets what the buttons show. */
import type { MatrixCall } from "matrix-js-sdk/lib/webrtc/call.js";
import type { MediaHandler } from "matrix-js-sdk/lib/webrtc/mediaHandler.js";
import { getMatrixClientService } from "#entities/chat/matrix/index";
import { NativeWebRTC } from "#shared/native/nativeWebRtc";
import { isAndroid, isNative } from "#shared/native/platform";
import { rememberDevice } from "./devices";
import { mayUseCamera } from "./phone/permissions";
import { showToast, timers } from "./session";
import { useCallStore } from "./store";
import { updateFeeds } from "./followCall";

type Control = "microphone" | "camera" | "screen";
const switching = new Set<Control>();
/**
 * One change of each control at a time: the browser may ask for permission first, and two presses would undo each other.
 */
async function switchControl(control: Control, work: (call: MatrixCall) => Promise<unknown>): Promise<void> {
  const { matrixCall: call } = useCallStore();
  if (!call || switching.has(control)) return;
  switching.add(control);
  try {
    await work(call);
  } catch (error) {
    console.warn(`[call-service] ${control} not switched:`, error);
    if (!call.callHasEnded()) showToast(control === "microphone" ? "call.noMicrophone" : "call.noCamera", "error");
  } finally {
    switching.delete(control);
  }
  if (!call.callHasEnded()) updateFeeds(call);
}

/**
 * On Android, the shell records microphone and camera. Returns false if it could not be stopped: the button must not show the
 * device as switched off then.
 */
async function stopNativeCapture(kind: "audio" | "video"): Promise<boolean> {
  try {
    if (isAndroid) await NativeWebRTC.setLocalTrackEnabled({ kind, enabled: false });
    return true;
  } catch (error) {
    console.error(`[call-service] ${kind} goes on:`, error);
    showToast(kind === "audio" ? "call.stillHeard" : "call.stillSeen", "error");
    return false;
  }
}

/** Doesn't wait for other changes: muting has to work at any time. */
export async function toggleMute(): Promise<void> {
  const { matrixCall: call } = useCallStore();
  if (call && (call.isMicrophoneMuted() || (await stopNativeCapture("audio"))))
    await call.setMicrophoneMuted(!call.isMicrophoneMuted());
}

const mediaHandler = () => getMatrixClientService().client?.getMediaHandler();
/** Private in the library's types. */
const withPrivate = (handler: object) =>
  handler as { localUserMediaStream?: MediaStream; audioInput?: string; videoInput?: string };

/** The library would clone a stopped track, and the other side would see or hear nothing. */
function forgetStoppedDevices(): void {
  const handler = mediaHandler();
  const tracks = (handler && withPrivate(handler).localUserMediaStream?.getTracks()) ?? [];
  if (tracks.some(({ readyState }) => readyState === "ended")) withPrivate(handler!).localUserMediaStream = undefined;
}

async function switchCamera(call: MatrixCall, isOff: boolean): Promise<void> {
  if (!isOff && isNative && !(await mayUseCamera())) throw new Error("not allowed");
  if (!isOff) forgetStoppedDevices();
  if ((await call.setLocalVideoMuted(isOff)) !== isOff) throw new Error("no camera");
}

export const toggleCamera = (): Promise<void> =>
  switchControl("camera", async (call) => {
    const isOff = !call.isLocalVideoMuted();
    if (!isOff || (await stopNativeCapture("video"))) await switchCamera(call, isOff);
  });

/** For the phone's own call screen, which has switched the camera already. */
export const applyCameraState = (isOff: boolean): Promise<void> =>
  switchControl("camera", (call) => switchCamera(call, isOff));

export const toggleScreenShare = (): Promise<void> =>
  switchControl("screen", async (call) => {
    await call.setScreensharingEnabled(!call.isScreensharing());
    // the browser has a button of its own to end it
    call.localScreensharingStream?.getVideoTracks()[0]?.addEventListener("ended", () => {
      if (call.isScreensharing()) void toggleScreenShare();
    });
  });

/** The library stops the microphone before it tries another one. When that fails, this captures one again. */
async function restoreMicrophone(call: MatrixCall, handler: MediaHandler): Promise<void> {
  const isLive = call.localUsermediaStream?.getAudioTracks().some(({ readyState }) => readyState === "live");
  if (isLive || call.callHasEnded()) return;
  await call.updateLocalUsermediaStream(await handler.getUserMediaStream(true, call.hasLocalUserMediaVideoTrack));
}

/** For a camera that was unplugged: the library would go on sending a black picture. */
async function removeLostCamera(call: MatrixCall): Promise<void> {
  const stream = call.localUsermediaStream;
  const lost = stream?.getVideoTracks().find(({ readyState }) => readyState === "ended");
  if (!lost) return;
  stream!.removeTrack(lost);
  await call.sendMetadataUpdate();
  throw new Error("camera unplugged"); // `switchControl` shows it to the user
}

/** When a headset is unplugged, another microphone takes over. The delay lets the browser end the old track first. */
navigator.mediaDevices?.addEventListener("devicechange", () =>
  timers.start("microphone", 500, () => {
    const handler = mediaHandler();
    if (!handler || !useCallStore().matrixCall?.localUsermediaFeed) return;
    forgetStoppedDevices();
    void switchControl("microphone", (call) => restoreMicrophone(call, handler));
    void switchControl("camera", removeLostCamera);
  }),
);

const chooseInput = (device: "microphone" | "camera", deviceId: string): Promise<void> =>
  switchControl(device, async (call) => {
    const handler = mediaHandler();
    if (!handler) return;
    const { audioInput = "", videoInput = "" } = withPrivate(handler);
    try {
      await (device === "microphone" ? handler.setAudioInput(deviceId) : handler.setVideoInput(deviceId));
    } catch (error) {
      handler.restoreMediaSettings(audioInput, videoInput);
      rememberDevice(device, "");
      throw error;
    } finally {
      await restoreMicrophone(call, handler);
    }
  });

export const setAudioDevice = (deviceId: string): Promise<void> => chooseInput("microphone", deviceId);
export const setVideoDevice = (deviceId: string): Promise<void> => chooseInput("camera", deviceId);
