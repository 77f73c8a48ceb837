/** Reports the page's call to the phone, which shows call screens of its own and routes the sound. */
import { watch } from "vue";
import { startAudioRouting, stopAudioRouting } from "#shared/native/audioRoute";
import { NativeWebRTC } from "#shared/native/nativeWebRtc";
import { isAndroid } from "#shared/native/platform";
import { systemCalls } from "#shared/native/systemCalls";
import { type ActiveCall, useCallStore } from "../store";
import { ringForPage } from "./ringing";
import { applyChoice, takeChoice } from "./screenChoices";
import { storeIfSpace } from "#shared/lib/storage/storageQuota";

const isOver = (call: ActiveCall | null) => !call || call.status === "ended" || call.status === "failed";

/** An older shell lacks some of these functions. The call continues without them. */
const logFailure = (what: string, work: Promise<unknown>) =>
  work.then(
    () => {},
    (error: unknown) => console.warn(`[NativeCallBridge] ${what}:`, error),
  );

/** Key of the running call's id, by which the phone's screen is closed after a crash of the page. */
const RUNNING_CALL_KEY = "kavro-chat:running_call";

export function syncCallScreen(): void {
  const store = useCallStore();
  const callId = localStorage.getItem(RUNNING_CALL_KEY);
  if (callId) reportCallOver(callId);
  watch(
    () => store.activeCall,
    (call, before) => {
      const isNew = call?.callId !== before?.callId;
      if (before && !isOver(before) && (isOver(call) || (isNew && before.callId))) void reportEnded(before);
      if (!call || isOver(call)) return;
      if (call.status === "incoming" && isNew) reportIncoming(call);
      if (call.status === "connected" && before?.status !== "connected") reportConnected(call);
    },
  );
  // the call counts as running once the microphone is granted
  watch(
    () => store.isRunning && !!store.localStream && store.activeCall!.callId,
    (callId) => callId && reportRunning(store.activeCall!),
  );
  watch(() => store.remoteVideoMuted, reportRemoteVideo);
}

function reportRemoteVideo(): void {
  const { isInCall, remoteVideoMuted: muted } = useCallStore();
  if (isAndroid && isInCall) void logFailure("remote video", NativeWebRTC.updateRemoteVideoState({ muted }));
}

/** The user may have answered or declined already, on the screen that a push notification has opened. */
function reportIncoming({ callId, roomId, peerName, type }: ActiveCall): void {
  const choice = takeChoice({ callId, roomId });
  if (choice) void applyChoice(choice);
  else void ringForPage({ callId, callerName: peerName, roomId, hasVideo: type === "video" });
}

function reportRunning({ callId, peerName: callerName, type: callType, direction }: ActiveCall): void {
  storeIfSpace(RUNNING_CALL_KEY, callId);
  if (direction === "outgoing")
    void logFailure(
      "outgoing call",
      systemCalls.reportOutgoingCall({ callId, callerName, hasVideo: callType === "video" }),
    );
  if (isAndroid) void logFailure("call screen", NativeWebRTC.launchCallUI({ callerName, callType, callId, direction }));
  reportRemoteVideo(); // the other side's camera may have been on before
  void startAudioRouting(callType);
}

function reportConnected({ callId }: ActiveCall): void {
  void logFailure("connected", systemCalls.reportCallConnected({ callId }));
  if (isAndroid) void logFailure("status", NativeWebRTC.updateCallStatus({ status: "Connected", duration: "" }));
}

/** Stops the microphone first, whatever else the shell fails to do. Another call that is running keeps its connection. */
async function reportEnded({ callId }: ActiveCall): Promise<void> {
  const { isInCall, activeCall } = useCallStore();
  const isLast = !isInCall || activeCall?.status === "incoming";
  if (isAndroid && isLast) {
    void logFailure("connections stay", NativeWebRTC.closeAllPeerConnections());
    void logFailure("call screen stays", NativeWebRTC.dismissCallUI());
  }
  if (callId) reportCallOver(callId);
  if (isLast) await stopAudioRouting();
}

function reportCallOver(callId: string): void {
  if (localStorage.getItem(RUNNING_CALL_KEY) === callId) localStorage.removeItem(RUNNING_CALL_KEY);
  void logFailure("call not ended", systemCalls.reportCallEnded({ callId }));
}
