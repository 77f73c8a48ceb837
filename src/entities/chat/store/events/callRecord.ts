import { addressFromMatrixId } from "#entities/chat/messages/index";
import type { DisplayMessage } from "#entities/chat/types";
import type { RawEvent } from "../clientRoom";

/**
 * The message that records an ended call, with the caller as its sender. Undefined for a call that another one replaced, since both
 * sides called at the same time.
 */
export function callMessageFrom(event: RawEvent, roomId: string, invitation?: RawEvent): DisplayMessage | undefined {
  const timestamp = event.origin_server_ts ?? 0;
  const { call_id, reason, offer_type, version, duration } = event.content ?? {};
  if (reason === "replaced") return undefined;
  const senderId = addressFromMatrixId(invitation?.sender ?? event.sender ?? "");
  const maxDuration = invitation ? timestamp - (invitation.origin_server_ts ?? 0) : Infinity;
  const isVideo = offer_type === "video" || version === 1;
  const missed = reason === "invite_timeout" || (!reason && !duration); // cancelled by the caller
  const answered = isVideo ? "system.videoCall" : "system.voiceCall";
  const unanswered = isVideo ? "system.missedVideoCall" : "system.missedVoiceCall";
  return {
    id: event.event_id ?? "",
    roomId,
    senderId,
    content: "",
    timestamp,
    status: "sent",
    type: "system",
    callInfo: {
      ...(typeof call_id === "string" && { callId: call_id }),
      callType: isVideo ? "video" : "voice",
      missed,
      duration: typeof duration === "number" ? Math.max(0, Math.round(Math.min(duration, maxDuration) / 1000)) : 0,
    },
    systemMeta: { template: missed ? unanswered : answered, senderAddr: senderId },
  };
}
