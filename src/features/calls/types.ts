import type { CallType } from "./store";

/** Starts, answers and ends the page's call. These functions never reject, and show errors themselves. */
export interface CallService {
  startCall(roomId: string, type: CallType): Promise<void>;
  answerCall(): Promise<void>;
  /** Stops the ringing on all devices of both people. */
  rejectCall(): Promise<void>;
  hangup(): Promise<void>;
  toggleMute(): Promise<void>;
  toggleCamera(): Promise<void>;
  toggleScreenShare(): Promise<void>;
  /** Only for the current call, without unmuting it. `rememberDevice` keeps the choice for later calls. */
  setAudioDevice(deviceId: string): Promise<void>;
  setVideoDevice(deviceId: string): Promise<void>;
}
