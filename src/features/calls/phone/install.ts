/** On Android the shell's own WebRTC makes the calls: the web view's would not go on in the background. */
import { onNetworkChange } from "#shared/lib/page/connectivity";
import { replaceCallCapture } from "#shared/native/captureMedia";
import { NativeWebRTC } from "#shared/native/nativeWebRtc";
import { PermissionDeniedError } from "../permissions";
import { fail } from "../session";
import { useCallStore } from "../store";
import { NativeRTCProxy } from "./nativeRtcProxy";
import { ownStream } from "./standIns";

async function capture({ video }: MediaStreamConstraints): Promise<MediaStream> {
  const hasVideo = !!video;
  try {
    await NativeWebRTC.startLocalMedia({ hasVideo });
  } catch (error) {
    console.warn("[NativeRTCProxy] no capture:", error);
    const { errorMessage, message } = error as { errorMessage?: string; message?: string };
    const reason = errorMessage || message || "Native audio init failed";
    throw new DOMException(`Native audio unavailable: ${reason}`, "NotFoundError");
  }
  // Who hung up while the phone still asked must not be recorded on: the end of the call has passed already.
  if (!useCallStore().isInCall) await NativeWebRTC.closeAllPeerConnections();
  return ownStream(hasVideo);
}

/** For as long as the page lives. */
export async function installNativeWebRTC(): Promise<void> {
  Object.assign(globalThis, { RTCPeerConnection: NativeRTCProxy, webkitRTCPeerConnection: NativeRTCProxy });
  replaceCallCapture(capture);
  // A page that was reloaded or has crashed leaves its call running in the shell, heard on and without a way to end it.
  for (const leftover of [NativeWebRTC.closeAllPeerConnections(), NativeWebRTC.dismissCallUI()])
    leftover.catch((error: unknown) => console.warn("[NativeRTCProxy] nothing ended:", error));

  onNetworkChange(({ connected, type, previousType }) => {
    const connection = useCallStore().matrixCall?.peerConn;
    if (!connected || type === previousType || connection?.signalingState !== "stable") return;
    if (/^(connected|completed|disconnected|checking)$/.test(connection.iceConnectionState)) connection.restartIce();
  });
  await NativeWebRTC.addListener("onAudioError", ({ type, message }) => {
    console.error("[call-service] Native audio error:", type, message);
    if (type === "permission_denied" && useCallStore().isInCall) fail(new PermissionDeniedError("microphone"));
  });
}
