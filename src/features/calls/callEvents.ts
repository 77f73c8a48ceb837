/** What the room tells of a call. */
import type { MatrixEvent } from "matrix-js-sdk";
import { CallErrorCode, CallParty, type MatrixCall } from "matrix-js-sdk/lib/webrtc/call.js";
import { getMatrixClientService } from "#entities/chat/matrix/index";

/** What the client still has of a call's events, oldest first. */
export function callEvents({ callId, roomId }: { callId?: string | null; roomId?: string | null }): MatrixEvent[] {
  const room = callId && roomId && getMatrixClientService().client?.getRoom(roomId);
  const events = room ? room.getLiveTimeline().getEvents() : [];
  return events.filter((event) => event.getContent().call_id === callId);
}

/**
 * One tab or device of the called person may accept while another declines: the first reply counts, for both sides. The
 * library goes by how far the call has got here, which a slow answer of the server belies.
 */
export function heedFirstReply(call: MatrixCall): void {
  call.onRejectReceived = () => {
    if (call.peerConn?.connectionState === "connected") return;
    const reply = callEvents(call).find((event) => /^m\.call\.(answer|reject)$/.test(event.getType()));
    if (reply?.getType() !== "m.call.answer") terminate(call);
  };
}

/** Private in the library's types. */
const terminate = (call: MatrixCall): void =>
  (call as unknown as { terminate(by: CallParty, reason: CallErrorCode, isTold: boolean): void }).terminate(
    CallParty.Remote,
    CallErrorCode.UserHangup,
    true,
  );
