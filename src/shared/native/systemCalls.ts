/** The phone's own screen for calls, and the way that their sound takes. */
import { type PluginListenerHandle, registerPlugin } from "@capacitor/core";
import { iosCalls } from "./iosCalls";
import { isIOS } from "./platform";

export interface IncomingCallReport {
  callId: string;
  callerName: string;
  roomId: string;
  hasVideo: boolean;
}

/** A call that the person has dealt with on the phone's screen. */
export interface ScreenChoice {
  callId?: string | null;
  roomId?: string | null;
}

export interface AudioAvailability {
  available: boolean;
  hasInput: boolean;
  canInit: boolean;
  /** Names of the applications that hold the microphone. */
  conflicting: string[];
}

export type NativeAudioDeviceType = "speaker" | "earpiece" | "wired_headset" | "bluetooth";

export interface AudioRoutes {
  /** A `NativeAudioDeviceType`, as far as the phone tells. */
  active?: string;
  devices?: { type: string; name: string }[];
}

export interface AudioStatus {
  /** "MODE_IN_COMMUNICATION" during a call, else "MODE_NORMAL". */
  mode: string;
  isSpeakerOn: boolean;
  /** Through a Bluetooth headset. */
  isBtScoOn: boolean;
}

export interface InviteRecord {
  callId: string;
  deliveryLatencyMs: number;
  expired: boolean;
}

/** The Android shell's plugin "NativeCall". On iOS an adapter does the same. */
export interface SystemCalls {
  /** Rings. The phone stops by itself once the invitation's lifetime is over. */
  reportIncomingCall(report: IncomingCallReport): Promise<void>;
  /** The same, unless the phone's screen is there for that call already. */
  ensureIncomingCallVisible(report: IncomingCallReport): Promise<void>;
  /** What the person chose before the page could hear of it. */
  getPendingAnswer(): Promise<ScreenChoice>;
  getPendingReject(): Promise<ScreenChoice>;
  reportOutgoingCall(call: { callId: string; callerName: string; hasVideo: boolean }): Promise<void>;
  reportCallConnected(call: { callId: string }): Promise<void>;
  reportCallEnded(call: { callId: string }): Promise<void>;
  requestAudioPermission(): Promise<{ granted: boolean }>;
  requestCameraPermission(): Promise<{ granted: boolean }>;
  probeAudioAvailability(): Promise<AudioAvailability>;
  /** Puts the phone's sound into call mode. That may fail while another application lets go of it. */
  startAudioRouting(options: { callType: "voice" | "video" }): Promise<void>;
  stopAudioRouting(): Promise<void>;
  /** Also when the page has not started it. */
  forceStopAudio(): Promise<void>;
  setAudioDevice(options: { type: NativeAudioDeviceType }): Promise<void>;
  getAudioDevices(): Promise<AudioRoutes>;
  getAudioStatus(): Promise<AudioStatus>;
  /** How late calls were announced to the phone. */
  getInviteThrottleSnapshot(): Promise<{ records?: InviteRecord[] }>;
  addListener(
    event: "callAnswered" | "callDeclined" | "callEnded",
    listener: (choice: ScreenChoice) => void,
  ): Promise<PluginListenerHandle>;
  addListener(event: "audioDevicesChanged", listener: (routes: AudioRoutes) => void): Promise<PluginListenerHandle>;
}

export const systemCalls: SystemCalls = isIOS ? iosCalls : registerPlugin<SystemCalls>("NativeCall");
