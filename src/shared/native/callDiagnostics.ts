/** Diagnostics of calls on phones: the audio state, and the delays of invitations. */
import { isNative } from "./platform";
import { type InviteRecord, systemCalls } from "./systemCalls";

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
  const nothing = () => undefined; // older shells lack the method
  const status = await systemCalls.getAudioStatus().catch(nothing);
  const { records } = (await systemCalls.getInviteThrottleSnapshot().catch(nothing)) ?? {};
  const inviteHistory = Array.isArray(records) ? records : [];
  return {
    audioMode: status?.mode ?? DEFAULT_CALL_DIAGNOSTICS.audioMode,
    isSpeakerOn: !!status?.isSpeakerOn,
    isBtScoOn: !!status?.isBtScoOn,
    inviteHistory,
    expiredInviteCount: inviteHistory.filter(({ expired }) => expired).length,
  };
}
