import type { CallType } from "./store";

/** Places, takes and ends the one call of the page. None of these fails: whoever uses them need not tell what went wrong. */
export interface CallService {
  startCall(roomId: string, type: CallType): Promise<void>;
  answerCall(): Promise<void>;
  /** Stops the ringing on all devices, here and at the caller's. */
  rejectCall(): Promise<void>;
  hangup(): Promise<void>;
  toggleMute(): Promise<void>;
  toggleCamera(): Promise<void>;
  toggleScreenShare(): Promise<void>;
  /** For the call that runs; what is muted or off stays so. `rememberDevice` keeps the choice for later calls. */
  setAudioDevice(deviceId: string): Promise<void>;
  setVideoDevice(deviceId: string): Promise<void>;
}
