/** Reads a call's events from its room, and sends some without changing the state that the Matrix library has. */
import type { MatrixEvent } from "matrix-js-sdk";
import { CallDirection, CallErrorCode, CallParty, type MatrixCall } from "matrix-js-sdk/lib/webrtc/call.js";
import { getMatrixClientService } from "#entities/chat/matrix/index";

/** The events that the client has in memory, oldest first. */
export function callEvents({ callId, roomId }: { callId?: string | null; roomId?: string | null }): MatrixEvent[] {
  const room = callId && roomId && getMatrixClientService().client?.getRoom(roomId);
  const events = room ? room.getLiveTimeline().getEvents() : [];
  return events.filter((event) => event.getContent().call_id === callId);
}

/** Private in the library's types. */
interface PrivateCall {
  terminate(by: CallParty, reason: CallErrorCode, shouldEmit: boolean): void;
  sendVoipEvent(type: string, content: object): Promise<void>;
}
const withPrivate = (call: MatrixCall) => call as unknown as PrivateCall;

export const sendCallEvent = (
  call: MatrixCall,
  type: "m.call.reject" | "m.call.hangup",
  reason?: CallErrorCode,
): void =>
  void withPrivate(call)
    .sendVoipEvent(type, reason ? { reason } : {})
    .catch(() => {});

/**
 * One tab or device of the called person may accept while another declines: the first reply in the room counts, for both
 * sides. The library decides by the local state of the call, which is outdated while the server is slow.
 */
export function respectFirstReply(call: MatrixCall): void {
  call.onRejectReceived = ({ reason }) => {
    if (call.peerConn?.connectionState === "connected") return;
    const reply = callEvents(call).find((event) => /^m\.call\.(answer|reject)$/.test(event.getType()));
    if (reply?.getType() === "m.call.answer") return;
    const isBusy = reason === CallErrorCode.UserBusy;
    withPrivate(call).terminate(CallParty.Remote, isBusy ? reason : CallErrorCode.UserHangup, true);
    // A busy device did not ring. Ended by a timeout, the call shows as missed in the chat.
    if (isBusy && call.direction === CallDirection.Outbound)
      sendCallEvent(call, "m.call.hangup", CallErrorCode.InviteTimeout);
  };
}
