/** What can be switched during a call. The other side gets what the buttons show. */
import type { MatrixCall } from "matrix-js-sdk/lib/webrtc/call.js";
import { getMatrixClientService } from "#entities/chat/matrix/index";
import { explain, say } from "./session";
import { useCallStore } from "./store";
import { updateFeeds } from "./wiring";

/** One change at a time: two would undo each other. */
let changing = false;

async function change(work: (call: MatrixCall) => Promise<unknown>): Promise<void> {
  const { matrixCall: call } = useCallStore();
  if (!call || changing) return;
  changing = true;
  try {
    await work(call);
  } catch (error) {
    console.warn("[call-service] not switched:", error);
    if (!call.callHasEnded()) explain(error);
  } finally {
    changing = false;
  }
  if (!call.callHasEnded()) updateFeeds(call);
}

export const toggleMute = () => change((call) => call.setMicrophoneMuted(!call.isMicrophoneMuted()));

export const toggleCamera = () =>
  change(async (call) => {
    const isOff = !call.isLocalVideoMuted();
    if ((await call.setLocalVideoMuted(isOff)) !== isOff && !call.callHasEnded()) say("call.noCamera", "error");
  });

export const toggleScreenShare = () =>
  change(async (call) => {
    await call.setScreensharingEnabled(!call.isScreensharing());
    // the browser has a button of its own to stop it
    call.localScreensharingStream?.getVideoTracks()[0]?.addEventListener("ended", () => {
      void call.setScreensharingEnabled(false).then(() => updateFeeds(call));
    });
  });

const mediaHandler = () => getMatrixClientService().client?.getMediaHandler();

export const setAudioDevice = (deviceId: string) => change(async () => mediaHandler()?.setAudioInput(deviceId));
export const setVideoDevice = (deviceId: string) => change(async () => mediaHandler()?.setVideoInput(deviceId));
