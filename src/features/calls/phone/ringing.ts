/** The phone's own screen for a call that comes in: a push often brings it up before the page knows of the call. */
import type { MatrixCall } from "matrix-js-sdk/lib/webrtc/call";
import { getMatrixClientService, MAX_INVITE_LIFETIME_MS } from "#entities/chat/matrix/index";
import { sleep } from "#shared/lib/async/timeout";
import { type IncomingCallReport, type ScreenChoice, systemCalls } from "#shared/native/systemCalls";
import { callEvents } from "../callEvents";
import { othersIn } from "../session";
import { useCallStore } from "../store";
import { isInviteEventExpired } from "./inviteAge";

/** Calls that have reached the page: it ends their ringing, and a late push must not start it anew. */
const reached = new Set<string>();
const pushed = new Set<string>();

const warn = (what: string) => (error: unknown) => console.warn(`[NativeCallBridge] ${what}:`, error);

/** Answered, refused or given up, perhaps on another device; or nobody has said so, and it is long ago. */
export const isSettled = (call: ScreenChoice): boolean =>
  callEvents(call).some((event) =>
    event.getType() === "m.call.invite"
      ? isInviteEventExpired({ originServerTs: event.getTs(), lifetime: event.getContent().lifetime })
      : /^m\.call\.(answer|reject|hangup)$/.test(event.getType()),
  );

const isHere = (callId: string) => reached.has(callId) || useCallStore().activeCall?.callId === callId;

export async function ringForPush(call: IncomingCallReport): Promise<void> {
  const { callId } = call;
  getMatrixClientService().noticeNetworkChange(); // a phone that has slept may not hear of the call otherwise
  // The page refuses it or rings by itself.
  if (useCallStore().isInCall || othersIn(call.roomId).length > 1) return;
  if (isHere(callId) || isSettled(call)) return;
  pushed.add(callId);
  await systemCalls.reportIncomingCall(call);
  void endWithCall(call);
}

/** A call whose end comes together with it never reaches the page. */
async function endWithCall(call: IncomingCallReport): Promise<void> {
  const { callId } = call;
  for (const end = Date.now() + MAX_INVITE_LIFETIME_MS; Date.now() < end && !isHere(callId); await sleep(1000))
    if (isSettled(call)) return systemCalls.reportCallEnded({ callId }).catch(warn("call not ended"));
}

export async function ringForPage(call: IncomingCallReport): Promise<void> {
  try {
    await systemCalls.ensureIncomingCallVisible(call);
  } catch (error) {
    warn("falling back")(error);
    // An older shell would show a second screen.
    if (!pushed.has(call.callId)) await systemCalls.reportIncomingCall(call).catch(warn("not ringing"));
  }
}

/** The page knows of the call. It may be busy with another one. */
export function takeOverRinging({ callId }: MatrixCall): void {
  reached.add(callId);
  if (useCallStore().matrixCall?.callId !== callId)
    systemCalls.reportCallEnded({ callId }).catch(warn("second call not ended"));
}
