/** The steps that incoming and outgoing calls share, from asking for the microphone to the tone at the end. */
import type { MatrixClient } from "matrix-js-sdk";
import { CallDirection, CallErrorCode, CallParty, CallState, type MatrixCall } from "matrix-js-sdk/lib/webrtc/call.js";
import type { CallFeed } from "matrix-js-sdk/lib/webrtc/callFeed.js";
import { getMatrixClientService } from "#entities/chat/matrix/index";
import { addressFromMatrixId } from "#entities/chat/messages/index";
import { useChatStore } from "#entities/chat/store/index";
import { useUserStore } from "#entities/platform/profiles/index";
import { translate, type TextKey } from "#shared/i18n/index";
import { toastFailure } from "#shared/lib/page/bugReportDialog";
import { pausePlayback } from "#shared/lib/media/soloPlayback";
import { Timers } from "#shared/lib/async/timers";
import { useToast } from "#shared/lib/page/toast";
import { respectFirstReply, sendCallEvent } from "./callEvents";
import { captureFeed, stopCapturing } from "./capture";
import { relayQuestion } from "./confirmRelay";
import { PermissionDeniedError, permissionDeniedInfo } from "./permissions";
import { useCallStore, type ActiveCall } from "./store";
import { callTabId, claimCall, releaseCall } from "./tabLock";
import { playEndTone, stopTones } from "./tones";
import { followCall, hasSentEvents, type CallProgress } from "./followCall";

/** How long an incoming call rings. */
export const RING_TIMEOUT_MS = 30_000;
/** The caller waits longer than the other side rings: a phone may have to start the application before it answers. */
const ANSWER_GRACE_MS = 15_000;
const CONNECT_TIMEOUT_MS = 30_000;

/** Timers of the current call. They are cleared when it ends. */
export const timers = new Timers();
/** Aborted when the call ends, to stop its preparation. */
let preparing = new AbortController();
let unfollow = () => {};

export const showToast = (text: TextKey, kind: "info" | "error" = "info") =>
  useToast().toast(translate(text), kind, 4000);

/** The joined members of a room without the user. */
export function otherMembersOf(roomId: string): string[] {
  const { client } = getMatrixClientService();
  const members = client?.getRoom(roomId)?.getJoinedMembers() ?? [];
  return members.map(({ userId }) => userId).filter((userId) => userId !== client!.getUserId());
}

export function showCall(call: Omit<ActiveCall, "peerAddress" | "peerName">): void {
  const store = useCallStore();
  const users = useUserStore();
  const peerAddress = addressFromMatrixId(call.peerId);
  const peerName = () => useChatStore().getDisplayName(peerAddress);
  store.clearCall();
  store.setActiveCall({ ...call, peerAddress, peerName: peerName() });
  store.videoMuted = call.type === "voice";
  void users.loadUserIfMissing(peerAddress).then(() => {
    const { activeCall } = store;
    if (activeCall?.peerId === call.peerId) store.setActiveCall({ ...activeCall, peerName: peerName() });
  });
}

/**
 * Captures microphone and camera before the call is placed or answered: if the user refuses or hangs up meanwhile, nothing
 * was sent yet. Undefined when there is no call any more.
 */
export async function prepareFeed(client: MatrixClient): Promise<CallFeed | undefined> {
  const { roomId, type } = useCallStore().activeCall!;
  preparing = new AbortController();
  const { signal } = preparing;
  pausePlayback();
  try {
    const isFree = await claimCall(useChatStore().accountAddress);
    if (signal.aborted) return void releaseCall();
    if (!isFree) return void fail("call.callInOtherTab");
    const [feed] = await Promise.all([captureFeed(client, roomId, type === "video"), client.checkTurnServers()]);
    if (!signal.aborted) {
      if (type === "video" && !feed.stream.getVideoTracks().length) showToast("call.noCamera", "error");
      return feed;
    }
    client.getMediaHandler().stopUserMediaStream(feed.stream);
  } catch (error) {
    if (!signal.aborted) fail(error);
  }
  return undefined;
}

/** The library ignores call events of its own party. All tabs share one device id, so each needs a party id of its own. */
export const addTabToPartyId = (call: MatrixCall): void => void (call.ourPartyId += `.${callTabId}`);

/** Makes it the page's current call, and updates the store on its changes. */
export function adoptCall(call: MatrixCall): void {
  const store = useCallStore();
  unfollow();
  respectFirstReply(call);
  store.setMatrixCall(call);
  store.setActiveCall({ ...store.activeCall!, callId: call.callId });
  unfollow = followCall(call, {
    onInvited: () =>
      timers.start("connecting", RING_TIMEOUT_MS + ANSWER_GRACE_MS, () =>
        call.hangup(CallErrorCode.InviteTimeout, false),
      ),
    onAnswered: () => timers.start("connecting", CONNECT_TIMEOUT_MS, () => call.hangup(CallErrorCode.IceFailed, false)),
    onConnected: () => timers.clear("connecting"),
    onAnswerLost: () => fail(new Error("The answer could not be sent")),
    onEnded: (progress) => onCallOver(call, progress),
    onReplaced(successor) {
      addTabToPartyId(successor);
      adoptCall(successor);
    },
  });
}

/** Ends the call in this tab without sending anything. */
export const endSilently = (call: MatrixCall): void =>
  call.onAnsweredElsewhere({} as Parameters<MatrixCall["onAnsweredElsewhere"]>[0]);

/** Ends the call, and notifies the other side if it knows of the call. */
export function endAndNotify(call: MatrixCall): void {
  if (hasSentEvents(call)) return call.hangup(CallErrorCode.UserHangup, false);
  endSilently(call);
  // No answer was sent yet: the caller still hears it ring, and only a rejection ends that.
  if (call.direction === CallDirection.Inbound) sendCallEvent(call, "m.call.reject");
}

/** Declines a second incoming call: the caller is told that the user is busy. */
export function refuseAsBusy(call: MatrixCall): void {
  endSilently(call);
  sendCallEvent(call, "m.call.reject", CallErrorCode.UserBusy);
}

function onCallOver(call: MatrixCall, progress: CallProgress): void {
  const text = endTextOf(call, progress);
  const isFailure = text === "call.failed" || text === "call.error.connectionLost";
  finish(isFailure ? "failed" : "ended", isFailure ? 2000 : 1500);
  if (text) showToast(text, isFailure ? "error" : "info");
  if (call.hangupReason !== CallErrorCode.AnsweredElsewhere) playEndTone();
}

/** What the user is told about the end of a call. Undefined if they have ended it, or did not answer it. */
function endTextOf({ hangupReason, hangupParty }: MatrixCall, progress: CallProgress): TextKey | undefined {
  const isOutgoing = useCallStore().activeCall?.direction === "outgoing";
  switch (hangupReason) {
    case CallErrorCode.AnsweredElsewhere:
      return undefined;
    case CallErrorCode.InviteTimeout:
      return isOutgoing ? "call.noAnswer" : undefined;
    case CallErrorCode.UserBusy:
      return isOutgoing ? "call.busy" : undefined;
    case CallErrorCode.UserHangup:
      if (hangupParty === CallParty.Local) return undefined;
      if (progress !== "ringing") return "call.ended";
      return isOutgoing ? "call.declined" : undefined;
    default:
      return progress === "connected" ? "call.error.connectionLost" : "call.failed";
  }
}

/** Releases all that a call uses. Its outcome is shown for `shownMs`. */
export function finish(status: "ended" | "failed", shownMs: number): void {
  const store = useCallStore();
  relayQuestion.value?.(false);
  preparing.abort();
  unfollow();
  timers.clearAll();
  stopTones();
  releaseCall();
  stopCapturing(store.matrixCall);
  store.stopTimer();
  store.updateStatus(status);
  store.scheduleClearCall(shownMs);
}

/** Ends a call that can't be placed or answered, and shows why. An incoming call is rejected, so that the caller doesn't wait. */
export function fail(cause: unknown): void {
  console.warn("[call-service] no call:", cause);
  const { matrixCall: call } = useCallStore();
  finish("failed", 1500);
  const isRinging = call?.state === CallState.Ringing;
  // another device may have a microphone, and goes on ringing
  const hasNoMicrophone = cause instanceof PermissionDeniedError && cause.reason === "no_input_device";
  if (isRinging && hasNoMicrophone) endSilently(call);
  else if (isRinging) call.reject();
  else if (call) endAndNotify(call);
  showFailure(cause);
}

function showFailure(cause: unknown): void {
  const isOutgoing = useCallStore().activeCall?.direction === "outgoing";
  if (cause instanceof PermissionDeniedError) {
    const { device, reason, conflicting } = cause;
    permissionDeniedInfo.value = { device, reason, conflicting };
  } else if (cause === "call.callInOtherTab") showToast(cause, "error");
  else toastFailure(isOutgoing ? "bugReport.ctx.placeCall" : "bugReport.ctx.answerCall", cause);
}
