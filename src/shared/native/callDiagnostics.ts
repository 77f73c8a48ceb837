/** What phones tell of the sound of calls, and of how late calls were announced to them. */
import { registerPlugin } from "@capacitor/core";
import { isAndroid, isNative } from "./platform";

interface AudioStatus {
  /** "MODE_NORMAL" while there is no call. */
  mode: string;
  isSpeakerOn: boolean;
  /** Through a Bluetooth headset. */
  isBtScoOn: boolean;
}
interface InviteRecord {
  callId: string;
  deliveryLatencyMs: number;
  expired: boolean;
}

const NativeCall = registerPlugin<{
  getAudioStatus(): Promise<AudioStatus>;
  getInviteThrottleSnapshot(): Promise<{ records?: InviteRecord[] }>;
}>("NativeCall");
const IOSCallAudio = registerPlugin<{ getStatus(): Promise<AudioStatus> }>("IOSCallAudio");

export interface CallDiagnostics {
  audioMode: string;
  isSpeakerOn: boolean;
  isBtScoOn: boolean;
  inviteHistory: InviteRecord[];
  expiredInviteCount: number;
}

export const DEFAULT_CALL_DIAGNOSTICS: CallDiagnostics = {
  audioMode: "MODE_NORMAL",
  isSpeakerOn: false,
  isBtScoOn: false,
  inviteHistory: [],
  expiredInviteCount: 0,
};

export async function gatherCallDiagnostics(): Promise<CallDiagnostics> {
  if (!isNative) return DEFAULT_CALL_DIAGNOSTICS;
  const nothing = () => undefined; // an older shell doesn't tell
  const status = await (isAndroid ? NativeCall.getAudioStatus() : IOSCallAudio.getStatus()).catch(nothing);
  const { records } = (isAndroid && (await NativeCall.getInviteThrottleSnapshot().catch(nothing))) || {};
  const inviteHistory = Array.isArray(records) ? records : [];
  return {
    audioMode: status?.mode ?? DEFAULT_CALL_DIAGNOSTICS.audioMode,
    isSpeakerOn: !!status?.isSpeakerOn,
    isBtScoOn: !!status?.isBtScoOn,
    inviteHistory,
    expiredInviteCount: inviteHistory.filter(({ expired }) => expired).length,
  };
}
