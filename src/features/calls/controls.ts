/** What can be switched during a call. The other side gets what the buttons show. */
import type { MatrixCall } from "matrix-js-sdk/lib/webrtc/call.js";
import type { MediaHandler } from "matrix-js-sdk/lib/webrtc/mediaHandler.js";
import { getMatrixClientService } from "#entities/chat/matrix/index";
import { NativeWebRTC } from "#shared/native/nativeWebRtc";
import { isAndroid, isNative } from "#shared/native/platform";
import { rememberDevice } from "./devices";
import { mayUseCamera } from "./phone/permissions";
import { say, timers } from "./session";
import { useCallStore } from "./store";
import { updateFeeds } from "./wiring";

type Control = "microphone" | "camera" | "screen";
const changing = new Set<Control>();

/** One change of each at a time: a browser may ask first, and two presses would undo each other. */
async function change(control: Control, work: (call: MatrixCall) => Promise<unknown>): Promise<void> {
  const { matrixCall: call } = useCallStore();
  if (!call || changing.has(control)) return;
  changing.add(control);
  try {
    await work(call);
  } catch (error) {
    console.warn(`[call-service] ${control} not switched:`, error);
    if (!call.callHasEnded()) say(control === "microphone" ? "call.noMicrophone" : "call.noCamera", "error");
  } finally {
    changing.delete(control);
  }
  if (!call.callHasEnded()) updateFeeds(call);
}

/** On Android the shell captures. What it goes on sending must not look switched off. */
async function canSwitchOff(kind: "audio" | "video"): Promise<boolean> {
  try {
    if (isAndroid) await NativeWebRTC.setLocalTrackEnabled({ kind, enabled: false });
    return true;
  } catch (error) {
    console.error(`[call-service] ${kind} goes on:`, error);
    say(kind === "audio" ? "call.stillHeard" : "call.stillSeen", "error");
    return false;
  }
}

/** At any time, also while something else is asked for. */
export async function toggleMute(): Promise<void> {
  const { matrixCall: call } = useCallStore();
  if (call && (call.isMicrophoneMuted() || (await canSwitchOff("audio"))))
    await call.setMicrophoneMuted(!call.isMicrophoneMuted());
}

const mediaHandler = () => getMatrixClientService().client?.getMediaHandler();
/** Private in the library's types. */
const inside = (handler: object) =>
  handler as { localUserMediaStream?: MediaStream; audioInput?: string; videoInput?: string };

/** The library would copy a device that has stopped, and the other side would see or hear nothing. */
function forgetStoppedDevices(): void {
  const handler = mediaHandler();
  const tracks = (handler && inside(handler).localUserMediaStream?.getTracks()) ?? [];
  if (tracks.some(({ readyState }) => readyState === "ended")) inside(handler!).localUserMediaStream = undefined;
}

async function switchCamera(call: MatrixCall, isOff: boolean): Promise<void> {
  if (!isOff && isNative && !(await mayUseCamera())) throw new Error("not allowed");
  if (!isOff) forgetStoppedDevices();
  if ((await call.setLocalVideoMuted(isOff)) !== isOff) throw new Error("no camera");
}

export const toggleCamera = (): Promise<void> =>
  change("camera", async (call) => {
    const isOff = !call.isLocalVideoMuted();
    if (!isOff || (await canSwitchOff("video"))) await switchCamera(call, isOff);
  });

/** The phone's own screen has switched it already. */
export const followCamera = (isOff: boolean): Promise<void> => change("camera", (call) => switchCamera(call, isOff));

export const toggleScreenShare = (): Promise<void> =>
  change("screen", async (call) => {
    await call.setScreensharingEnabled(!call.isScreensharing());
    // the browser has a button of its own to end it
    call.localScreensharingStream?.getVideoTracks()[0]?.addEventListener("ended", () => {
      if (call.isScreensharing()) void toggleScreenShare();
    });
  });

/** Before the library tries another device it stops the one in use, and looks no further when that fails. */
async function keepHeard(call: MatrixCall, handler: MediaHandler): Promise<void> {
  const isHeard = call.localUsermediaStream?.getAudioTracks().some(({ readyState }) => readyState === "live");
  if (isHeard || call.callHasEnded()) return;
  await call.updateLocalUsermediaStream(await handler.getUserMediaStream(true, call.hasLocalUserMediaVideoTrack));
}

/** The other side would see black, and the library does not switch off what is gone. */
async function noticeLostCamera(call: MatrixCall): Promise<void> {
  const stream = call.localUsermediaStream;
  const lost = stream?.getVideoTracks().find(({ readyState }) => readyState === "ended");
  if (!lost) return;
  stream!.removeTrack(lost);
  await call.sendMetadataUpdate();
  throw new Error("taken away");
}

/** A headset that is pulled out: another microphone takes its place. The browser ends the sound at about the same time. */
navigator.mediaDevices?.addEventListener("devicechange", () =>
  timers.start("microphone", 500, () => {
    const handler = mediaHandler();
    if (!handler || !useCallStore().matrixCall?.localUsermediaFeed) return;
    forgetStoppedDevices();
    void change("microphone", (call) => keepHeard(call, handler));
    void change("camera", noticeLostCamera);
  }),
);

const chooseInput = (device: "microphone" | "camera", deviceId: string): Promise<void> =>
  change(device, async (call) => {
    const handler = mediaHandler();
    if (!handler) return;
    const { audioInput = "", videoInput = "" } = inside(handler);
    try {
      await (device === "microphone" ? handler.setAudioInput(deviceId) : handler.setVideoInput(deviceId));
    } catch (error) {
      handler.restoreMediaSettings(audioInput, videoInput);
      rememberDevice(device, "");
      throw error;
    } finally {
      await keepHeard(call, handler);
    }
  });

export const setAudioDevice = (deviceId: string): Promise<void> => chooseInput("microphone", deviceId);
export const setVideoDevice = (deviceId: string): Promise<void> => chooseInput("camera", deviceId);
