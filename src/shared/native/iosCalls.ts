/** Adapts the call plugins of the iOS shell to the interface of the Android plugin. iOS itself chooses the audio device. */
import { type PluginListenerHandle, registerPlugin } from "@capacitor/core";
import type { AudioAvailability, AudioStatus, ScreenChoice, SystemCalls } from "./systemCalls";

interface ShownCall {
  callId?: string;
  state?: string;
  extra?: { roomId?: string };
}

const IncomingCallKit = registerPlugin<{
  /** Repeated calls with the same id don't open a second screen. */
  showIncomingCall(call: {
    callId: string;
    callerName: string;
    handle: string;
    hasVideo: boolean;
    extra: { roomId: string };
    ios: { handleType: "generic" };
  }): Promise<void>;
  getActiveCalls(): Promise<{ calls: ShownCall[] }>;
  endCall(call: { callId: string }): Promise<void>;
  addListener(event: string, listener: (data: { call: ShownCall }) => void): Promise<PluginListenerHandle>;
}>("IncomingCallKit");

export const IOSCallAudio = registerPlugin<{
  requestRecordPermission(): Promise<{ granted: boolean }>;
  probeAvailability(): Promise<AudioAvailability>;
  start(options: { callType: "voice" | "video" }): Promise<void>;
  stop(): Promise<void>;
  forceStop(): Promise<void>;
  getStatus(): Promise<AudioStatus>;
  /** Another application, or an ordinary phone call, has taken over the audio. */
  addListener(event: "audioInterruptionBegan", listener: () => void): Promise<PluginListenerHandle>;
}>("IOSCallAudio");

const Camera = registerPlugin<{
  requestPermissions(options: { permissions: ["camera"] }): Promise<{ camera: string }>;
}>("Camera");

/** The plugin's names of events, where they differ from those of the Android plugin. */
const EVENT_NAMES: Record<string, string> = { callAnswered: "callAccepted" };

const choiceOf = ({ callId = "", extra }: ShownCall): ScreenChoice => ({ callId, roomId: extra?.roomId || null });

async function findCall(wanted: string): Promise<ScreenChoice> {
  const { calls } = await IncomingCallKit.getActiveCalls();
  return choiceOf(calls.find(({ state }) => state === wanted) ?? {});
}

const show: SystemCalls["reportIncomingCall"] = ({ roomId, ...call }) =>
  IncomingCallKit.showIncomingCall({ ...call, handle: roomId, extra: { roomId }, ios: { handleType: "generic" } });

/** A permission that the plugin can't ask for counts as denied. */
function denyPermission(error: unknown): { granted: boolean } {
  console.warn("[NativeCallBridge.iOS] no permission asked for:", error);
  return { granted: false };
}

export const iosCalls: SystemCalls = {
  reportIncomingCall: show,
  ensureIncomingCallVisible: show,
  getPendingAnswer: () => findCall("accepted"),
  getPendingReject: () => findCall("ended"),
  reportOutgoingCall: async () => {},
  reportCallConnected: async () => {},
  reportCallEnded: (call) => IncomingCallKit.endCall(call),
  requestAudioPermission: () => IOSCallAudio.requestRecordPermission().catch(denyPermission),
  requestCameraPermission: () =>
    Camera.requestPermissions({ permissions: ["camera"] })
      .then(({ camera }) => ({ granted: camera === "granted" }))
      .catch(denyPermission),
  probeAudioAvailability: () => IOSCallAudio.probeAvailability(),
  startAudioRouting: (options) => IOSCallAudio.start(options),
  stopAudioRouting: () => IOSCallAudio.stop(),
  forceStopAudio: () => IOSCallAudio.forceStop(),
  setAudioDevice: async () => {},
  getAudioDevices: async () => ({ active: "default", devices: [{ type: "default", name: "Default" }] }),
  getAudioStatus: () => IOSCallAudio.getStatus(),
  getInviteThrottleSnapshot: async () => ({ records: [] }),
  addListener: async (event: string, listener: (data: object) => void) =>
    event === "audioDevicesChanged"
      ? { remove: async () => {} }
      : IncomingCallKit.addListener(EVENT_NAMES[event] ?? event, ({ call }) => listener(choiceOf(call))),
};
