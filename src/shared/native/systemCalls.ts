/** The phone's call screen and its audio devices. */
import { type PluginListenerHandle, registerPlugin } from "@capacitor/core";
import { iosCalls } from "./iosCalls";
import { isIOS } from "./platform";

export interface IncomingCallReport {
  callId: string;
  callerName: string;
  roomId: string;
  hasVideo: boolean;
}

/** A call that the user has answered or declined on the phone's call screen. */
export interface ScreenChoice {
  callId?: string | null;
  roomId?: string | null;
}

export interface AudioAvailability {
  available: boolean;
  hasInput: boolean;
  canInit: boolean;
  /** The names of applications that use the microphone. */
  conflicting: string[];
}

export type NativeAudioDeviceType = "speaker" | "earpiece" | "wired_headset" | "bluetooth";

export interface AudioRoutes {
  /** A `NativeAudioDeviceType`, if the phone reports it. */
  active?: string;
  devices?: { type: string; name: string }[];
}

export interface AudioStatus {
  /** "MODE_IN_COMMUNICATION" during a call, else "MODE_NORMAL". */
  mode: string;
  isSpeakerOn: boolean;
  /** Whether a Bluetooth headset is in use. */
  isBtScoOn: boolean;
}

export interface InviteRecord {
  callId: string;
  deliveryLatencyMs: number;
  expired: boolean;
}

/** The Android shell's plugin "NativeCall". `iosCalls.ts` implements it for iOS. */
export interface SystemCalls {
  /** Shows the call screen and rings, until the lifetime of the invitation ends. */
  reportIncomingCall(report: IncomingCallReport): Promise<void>;
  /** As `reportIncomingCall`, but does nothing when the screen is already shown for this call. */
  ensureIncomingCallVisible(report: IncomingCallReport): Promise<void>;
  /** The call that the user has answered before the page was ready for events. */
  getPendingAnswer(): Promise<ScreenChoice>;
  getPendingReject(): Promise<ScreenChoice>;
  reportOutgoingCall(call: { callId: string; callerName: string; hasVideo: boolean }): Promise<void>;
  reportCallConnected(call: { callId: string }): Promise<void>;
  reportCallEnded(call: { callId: string }): Promise<void>;
  requestAudioPermission(): Promise<{ granted: boolean }>;
  requestCameraPermission(): Promise<{ granted: boolean }>;
  probeAudioAvailability(): Promise<AudioAvailability>;
  /** Switches the phone's audio to call mode. May fail while another application still uses the audio. */
  startAudioRouting(options: { callType: "voice" | "video" }): Promise<void>;
  stopAudioRouting(): Promise<void>;
  /** Stops call mode even if the page has not started it. */
  forceStopAudio(): Promise<void>;
  setAudioDevice(options: { type: NativeAudioDeviceType }): Promise<void>;
  getAudioDevices(): Promise<AudioRoutes>;
  getAudioStatus(): Promise<AudioStatus>;
  /** The delays with which invitations to calls reached the phone. */
  getInviteThrottleSnapshot(): Promise<{ records?: InviteRecord[] }>;
  addListener(
    event: "callAnswered" | "callDeclined" | "callEnded",
    listener: (choice: ScreenChoice) => void,
  ): Promise<PluginListenerHandle>;
  addListener(event: "audioDevicesChanged", listener: (routes: AudioRoutes) => void): Promise<PluginListenerHandle>;
}

export const systemCalls: SystemCalls = isIOS ? iosCalls : registerPlugin<SystemCalls>("NativeCall");
