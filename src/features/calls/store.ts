import type { MatrixCall } from "matrix-js-sdk/lib/webrtc/call";
import { defineStore } from "pinia";
import { computed, onScopeDispose, ref, shallowRef, triggerRef } from "vue";
import { Timers } from "#shared/lib/async/timers";
import { chosenDevice } from "./devices";

export type CallStatus = "idle" | "ringing" | "incoming" | "connecting" | "connected" | "ended" | "failed";
export type CallType = "voice" | "video";

/** Replaced as a whole on every change. */
export interface ActiveCall {
  callId: string;
  roomId: string;
  /** Matrix user id of the other party. */
  peerId: string;
  peerAddress: string;
  /** The profile's name, else the address. */
  peerName: string;
  /** Becomes "video" when either side turns a camera on, and never goes back. */
  type: CallType;
  direction: "incoming" | "outgoing";
  status: CallStatus;
}

/** Media streams change in place, so each update has to trigger the components that show them. */
function streamRef() {
  const stream = shallowRef<MediaStream | null>(null);
  const set = (value: MediaStream | null) => {
    stream.value = value;
    triggerRef(stream);
  };
  return [stream, set] as const;
}

/** The page's current call. The call service writes it; `minimized`, `pinnedTile` and `audioOutputId` belong to the screens. */
export const useCallStore = defineStore("call", () => {
  const activeCall = shallowRef<ActiveCall | null>(null);
  const matrixCall = shallowRef<MatrixCall | null>(null);
  const [localStream, setLocalStream] = streamRef();
  const [remoteStream, setRemoteStream] = streamRef();
  const [localScreenStream, setLocalScreenStream] = streamRef();
  const [remoteScreenStream, setRemoteScreenStream] = streamRef();
  const audioMuted = ref(false);
  const videoMuted = ref(false);
  const screenSharing = ref(false);
  const remoteVideoMuted = ref(false);
  const remoteScreenSharing = ref(false);
  const pinnedTile = ref<string | null>(null);
  const minimized = ref(false);
  const callTimer = ref(0);
  const audioOutputId = ref(chosenDevice("speaker"));
  const timers = new Timers();
  onScopeDispose(() => timers.end());

  /** False once the call has ended, though it is still shown for a moment. */
  const isInCall = computed(() => !!activeCall.value && !["idle", "ended", "failed"].includes(activeCall.value.status));
  /** Placed or answered in this tab, and not ended. */
  const isRunning = computed(() => isInCall.value && activeCall.value?.status !== "incoming");

  const setActiveCall = (call: ActiveCall) => void (activeCall.value = call);
  const setMatrixCall = (call: MatrixCall | null) => void (matrixCall.value = call);
  const setPinnedTile = (id: string | null) => void (pinnedTile.value = id);

  function updateStatus(status: CallStatus): void {
    if (activeCall.value) activeCall.value = { ...activeCall.value, status };
  }

  function startTimer(): void {
    callTimer.value = 0;
    timers.repeat("clock", 1000, () => callTimer.value++);
  }
  const stopTimer = () => timers.clear("clock");

  function clearCall(): void {
    timers.clearAll();
    activeCall.value = null;
    matrixCall.value = null;
    for (const set of [setLocalStream, setRemoteStream, setLocalScreenStream, setRemoteScreenStream]) set(null);
    for (const flag of [audioMuted, videoMuted, screenSharing, remoteVideoMuted, remoteScreenSharing, minimized])
      flag.value = false;
    pinnedTile.value = null;
    callTimer.value = 0;
  }
  const scheduleClearCall = (ms: number) => timers.start("clear", ms, clearCall);
  const cancelScheduledClear = () => timers.clear("clear");

  return {
    activeCall,
    matrixCall,
    localStream,
    remoteStream,
    localScreenStream,
    remoteScreenStream,
    audioMuted,
    videoMuted,
    screenSharing,
    remoteVideoMuted,
    remoteScreenSharing,
    pinnedTile,
    minimized,
    callTimer,
    audioOutputId,
    isInCall,
    isRunning,
    setActiveCall,
    updateStatus,
    setMatrixCall,
    setLocalStream,
    setRemoteStream,
    setLocalScreenStream,
    setRemoteScreenStream,
    setPinnedTile,
    startTimer,
    stopTimer,
    clearCall,
    scheduleClearCall,
    cancelScheduledClear,
  };
});

export type CallStore = ReturnType<typeof useCallStore>;
