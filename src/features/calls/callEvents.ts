/** What the room tells of a call. */
import type { MatrixEvent } from "matrix-js-sdk";
import { CallDirection, CallErrorCode, CallParty, type MatrixCall } from "matrix-js-sdk/lib/webrtc/call.js";
import { getMatrixClientService } from "#entities/chat/matrix/index";

/** What the client still has of a call's events, oldest first. */
export function callEvents({ callId, roomId }: { callId?: string | null; roomId?: string | null }): MatrixEvent[] {
  const room = callId && roomId && getMatrixClientService().client?.getRoom(roomId);
  const events = room ? room.getLiveTimeline().getEvents() : [];
  return events.filter((event) => event.getContent().call_id === callId);
}

/** Private in the library's types. */
interface Inside {
  terminate(by: CallParty, reason: CallErrorCode, isTold: boolean): void;
  sendVoipEvent(type: string, content: object): Promise<void>;
}
const inside = (call: MatrixCall) => call as unknown as Inside;

export const tell = (call: MatrixCall, type: "m.call.reject" | "m.call.hangup", reason?: CallErrorCode): void =>
  void inside(call)
    .sendVoipEvent(type, reason ? { reason } : {})
    .catch(() => {});

/**
 * One tab or device of the called person may accept while another declines: the first reply counts, for both sides. The
 * library goes by how far the call has got here, which a slow answer of the server belies.
 */
export function heedFirstReply(call: MatrixCall): void {
  call.onRejectReceived = ({ reason }) => {
    if (call.peerConn?.connectionState === "connected") return;
    const reply = callEvents(call).find((event) => /^m\.call\.(answer|reject)$/.test(event.getType()));
    if (reply?.getType() === "m.call.answer") return;
    const isBusy = reason === CallErrorCode.UserBusy;
    inside(call).terminate(CallParty.Remote, isBusy ? reason : CallErrorCode.UserHangup, true);
    // Nobody has heard it ring: such an end leaves a missed call in the chat.
    if (isBusy && call.direction === CallDirection.Outbound) tell(call, "m.call.hangup", CallErrorCode.InviteTimeout);
  };
}
