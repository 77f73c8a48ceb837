/** Replaces the browser's WebRTC on Android with the shell's, which continues a call in the background. */
import { onNetworkChange } from "#shared/lib/page/connectivity";
import { replaceCallCapture } from "#shared/native/captureMedia";
import { NativeWebRTC } from "#shared/native/nativeWebRtc";
import { PermissionDeniedError } from "../permissions";
import { fail } from "../session";
import { useCallStore } from "../store";
import { NativeRTCProxy } from "./nativeRtcProxy";
import { createLocalStream } from "./placeholderTracks";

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
  // The user may have hung up while the phone asked for permission: nothing else would stop the microphone.
  if (!useCallStore().isInCall) await NativeWebRTC.closeAllPeerConnections();
  return createLocalStream(hasVideo);
}

export async function installNativeWebRTC(): Promise<void> {
  Object.assign(globalThis, { RTCPeerConnection: NativeRTCProxy, webkitRTCPeerConnection: NativeRTCProxy });
  replaceCallCapture(capture);
  // After a reload or a crash the page's last call still runs in the shell, with the microphone on.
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
