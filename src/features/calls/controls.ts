/** What can be switched during a call. The other side gets what the buttons show. */
import type { MatrixCall } from "matrix-js-sdk/lib/webrtc/call.js";
import { getMatrixClientService } from "#entities/chat/matrix/index";
import { say } from "./session";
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

/** At any time, also while something else is asked for. */
export async function toggleMute(): Promise<void> {
  const { matrixCall: call } = useCallStore();
  await call?.setMicrophoneMuted(!call.isMicrophoneMuted());
}

const mediaHandler = () => getMatrixClientService().client?.getMediaHandler();

/** The library would copy a camera that has been stopped, and the other side would see nothing. */
function forgetStoppedCamera(): void {
  const handler = mediaHandler() as { localUserMediaStream?: MediaStream } | undefined; // private in its types
  const tracks = handler?.localUserMediaStream?.getVideoTracks() ?? [];
  if (tracks.some(({ readyState }) => readyState === "ended")) handler!.localUserMediaStream = undefined;
}

export const toggleCamera = (): Promise<void> =>
  change("camera", async (call) => {
    const isOff = !call.isLocalVideoMuted();
    if (!isOff) forgetStoppedCamera();
    if ((await call.setLocalVideoMuted(isOff)) !== isOff) throw new Error("no camera");
  });

export const toggleScreenShare = (): Promise<void> =>
  change("screen", async (call) => {
    await call.setScreensharingEnabled(!call.isScreensharing());
    // the browser has a button of its own to end it
    call.localScreensharingStream?.getVideoTracks()[0]?.addEventListener("ended", () => {
      if (call.isScreensharing()) void toggleScreenShare();
    });
  });

export const setAudioDevice = (deviceId: string): Promise<void> =>
  change("microphone", async () => mediaHandler()?.setAudioInput(deviceId));

export const setVideoDevice = (deviceId: string): Promise<void> =>
  change("camera", async () => mediaHandler()?.setVideoInput(deviceId));
