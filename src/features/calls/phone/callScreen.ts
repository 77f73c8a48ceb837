/** Keeps the phone's own screens and its sound in step with the call of the page. */
import { watch } from "vue";
import { startAudioRouting, stopAudioRouting } from "#shared/native/audioRoute";
import { NativeWebRTC } from "#shared/native/nativeWebRtc";
import { isAndroid } from "#shared/native/platform";
import { systemCalls } from "#shared/native/systemCalls";
import { type ActiveCall, useCallStore } from "../store";
import { ringForPage } from "./ringing";
import { carryOut, takeChoice } from "./screenChoices";
import { storeIfSpace } from "#shared/lib/storage/storageQuota";

const isOver = (call: ActiveCall | null) => !call || call.status === "ended" || call.status === "failed";

/** An older shell lacks some of it, and the call goes on without. */
const quietly = (what: string, work: Promise<unknown>) =>
  work.then(
    () => {},
    (error: unknown) => console.warn(`[NativeCallBridge] ${what}:`, error),
  );

/** Names the call that runs: the phone's screens outlive a page that crashes. */
const RUNNING = "kavro-chat:running_call";

/** For as long as the page lives. */
export function followCallScreen(): void {
  const store = useCallStore();
  const callId = localStorage.getItem(RUNNING);
  if (callId) endOnPhone(callId);
  watch(
    () => store.activeCall,
    (call, before) => {
      const isOther = call?.callId !== before?.callId;
      if (before && !isOver(before) && (isOver(call) || (isOther && before.callId))) void leave(before);
      if (!call || isOver(call)) return;
      if (call.status === "incoming" && isOther) announce(call);
      if (call.status === "connected" && before?.status !== "connected") noteConnected(call);
    },
  );
  // not before the microphone is there, which may be refused
  watch(
    () => store.isRunning && !!store.localStream && store.activeCall!.callId,
    (callId) => callId && enter(store.activeCall!),
  );
  watch(() => store.remoteVideoMuted, tellOfCamera);
}

function tellOfCamera(): void {
  const { isInCall, remoteVideoMuted: muted } = useCallStore();
  if (isAndroid && isInCall) void quietly("remote video", NativeWebRTC.updateRemoteVideoState({ muted }));
}

/** The person may have dealt with it already, on the screen that a push has brought up. */
function announce({ callId, roomId, peerName, type }: ActiveCall): void {
  const choice = takeChoice({ callId, roomId });
  if (choice) void carryOut(choice);
  else void ringForPage({ callId, callerName: peerName, roomId, hasVideo: type === "video" });
}

function enter({ callId, peerName: callerName, type: callType, direction }: ActiveCall): void {
  storeIfSpace(RUNNING, callId);
  if (direction === "outgoing")
    void quietly(
      "outgoing call",
      systemCalls.reportOutgoingCall({ callId, callerName, hasVideo: callType === "video" }),
    );
  if (isAndroid) void quietly("call screen", NativeWebRTC.launchCallUI({ callerName, callType, callId, direction }));
  tellOfCamera(); // it may have been on all along
  void startAudioRouting(callType);
}

function noteConnected({ callId }: ActiveCall): void {
  void quietly("connected", systemCalls.reportCallConnected({ callId }));
  if (isAndroid) void quietly("status", NativeWebRTC.updateCallStatus({ status: "Connected", duration: "" }));
}

/** The microphone first: whatever the shell fails to do besides, nobody is heard on. A call that goes on keeps what it needs. */
async function leave({ callId }: ActiveCall): Promise<void> {
  const { isInCall, activeCall } = useCallStore();
  const isLast = !isInCall || activeCall?.status === "incoming";
  if (isAndroid && isLast) {
    void quietly("connections stay", NativeWebRTC.closeAllPeerConnections());
    void quietly("call screen stays", NativeWebRTC.dismissCallUI());
  }
  if (callId) endOnPhone(callId);
  if (isLast) await stopAudioRouting();
}

function endOnPhone(callId: string): void {
  if (localStorage.getItem(RUNNING) === callId) localStorage.removeItem(RUNNING);
  void quietly("call not ended", systemCalls.reportCallEnded({ callId }));
}
