/** Rings for an incoming call on the phone's own screen: for a push notification, or for a call that the page reports. */
import type { MatrixCall } from "matrix-js-sdk/lib/webrtc/call";
import { getMatrixClientService, MAX_INVITE_LIFETIME_MS } from "#entities/chat/matrix/index";
import { sleep } from "#shared/lib/async/timeout";
import { type IncomingCallReport, type ScreenChoice, systemCalls } from "#shared/native/systemCalls";
import { callEvents } from "../callEvents";
import { otherMembersOf } from "../session";
import { useCallStore } from "../store";
import { isInviteEventExpired } from "./inviteAge";

/** Calls that the page has received: it ends their ringing, and a late push notification must not restart it. */
const received = new Set<string>();
const pushed = new Set<string>();

const warn = (what: string) => (error: unknown) => console.warn(`[NativeCallBridge] ${what}:`, error);

/** Whether the call was answered, declined or ended, perhaps on another device, or its invitation has expired. */
export const isCallOver = (call: ScreenChoice): boolean =>
  callEvents(call).some((event) =>
    event.getType() === "m.call.invite"
      ? isInviteEventExpired({ originServerTs: event.getTs(), lifetime: event.getContent().lifetime })
      : /^m\.call\.(answer|reject|hangup)$/.test(event.getType()),
  );

const isOnPage = (callId: string) => received.has(callId) || useCallStore().activeCall?.callId === callId;

export async function ringForPush(call: IncomingCallReport): Promise<void> {
  const { callId } = call;
  getMatrixClientService().noticeNetworkChange(); // after sleep, the client would wait for a dead connection
  // the page handles these: it declines a second call and ignores a group's
  if (useCallStore().isInCall || otherMembersOf(call.roomId).length > 1) return;
  if (isOnPage(callId) || isCallOver(call)) return;
  pushed.add(callId);
  await systemCalls.reportIncomingCall(call);
  void stopRingingWhenOver(call);
}

/** The page never receives a call whose end comes in the same sync response. */
async function stopRingingWhenOver(call: IncomingCallReport): Promise<void> {
  const { callId } = call;
  const end = Date.now() + MAX_INVITE_LIFETIME_MS;
  while (Date.now() < end && !isOnPage(callId)) {
    if (isCallOver(call)) return systemCalls.reportCallEnded({ callId }).catch(warn("call not ended"));
    await sleep(1000);
  }
}

export async function ringForPage(call: IncomingCallReport): Promise<void> {
  try {
    await systemCalls.ensureIncomingCallVisible(call);
  } catch (error) {
    warn("falling back")(error);
    // an older shell would show a second screen
    if (!pushed.has(call.callId)) await systemCalls.reportIncomingCall(call).catch(warn("not ringing"));
  }
}

/** The page has received the call, and declines it while it has another one. */
export function takeOverRinging({ callId }: MatrixCall): void {
  received.add(callId);
  if (useCallStore().matrixCall?.callId !== callId)
    systemCalls.reportCallEnded({ callId }).catch(warn("second call not ended"));
}
