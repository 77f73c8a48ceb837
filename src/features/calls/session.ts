/** The steps that calls in both directions share, from the first question to the last tone. */
import type { MatrixClient } from "matrix-js-sdk";
import { CallDirection, CallErrorCode, CallParty, CallState, type MatrixCall } from "matrix-js-sdk/lib/webrtc/call.js";
import type { CallFeed } from "matrix-js-sdk/lib/webrtc/callFeed.js";
import { getMatrixClientService } from "#entities/chat/matrix/index";
import { addressFromMatrixId } from "#entities/chat/messages/index";
import { useChatStore } from "#entities/chat/store/index";
import { useUserStore } from "#entities/platform/profiles/index";
import { translate, type TextKey } from "#shared/i18n/index";
import { toastFailure } from "#shared/lib/page/bugReportDialog";
import { silence } from "#shared/lib/media/soloPlayback";
import { Timers } from "#shared/lib/async/timers";
import { useToast } from "#shared/lib/page/toast";
import { heedFirstReply, tell } from "./callEvents";
import { captureFeed, stopCapturing } from "./capture";
import { relayQuestion } from "./relayedCalls";
import { PermissionDeniedError, permissionDeniedInfo } from "./permissions";
import { useCallStore, type ActiveCall } from "./store";
import { callTabId, claimCall, releaseCall } from "./tabLock";
import { playEndTone, stopTones } from "./tones";
import { followCall, isAnnounced, type CallProgress } from "./wiring";

/** On both sides: nobody waits for a page that has given up. */
export const RING_MS = 30_000;
/** What is accepted at the last moment still finds the caller, also where the phone has to start the application first. */
const ANSWER_MS = 15_000;
const CONNECTING_MS = 30_000;

/** Of the call that runs; they end with it. */
export const timers = new Timers();
/** Aborted when the call is over, so that what is still being prepared for it goes no further. */
let preparing = new AbortController();
let unfollow = () => {};

export const say = (text: TextKey, kind: "info" | "error" = "info") => useToast().toast(translate(text), kind, 4000);

/** Who else has joined a room. */
export function othersIn(roomId: string): string[] {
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
 * The devices come before the call: whoever refuses them or gives up meanwhile has no call to end yet, and the browser asks
 * once. Nothing when the call is over by then.
 */
export async function prepareFeed(client: MatrixClient): Promise<CallFeed | undefined> {
  const { roomId, type } = useCallStore().activeCall!;
  const { signal } = (preparing = new AbortController());
  silence();
  try {
    const isFree = await claimCall(useChatStore().accountAddress);
    if (signal.aborted) return void releaseCall();
    if (!isFree) return void fail("call.callInOtherTab");
    const [feed] = await Promise.all([captureFeed(client, roomId, type === "video"), client.checkTurnServers()]);
    if (!signal.aborted) {
      if (type === "video" && !feed.stream.getVideoTracks().length) say("call.noCamera", "error");
      return feed;
    }
    client.getMediaHandler().stopUserMediaStream(feed.stream);
  } catch (error) {
    if (!signal.aborted) fail(error);
  }
  return undefined;
}

/** The library takes what its own device has sent for its own doing, and all tabs are one device. */
export const tellTabsApart = (call: MatrixCall): void => void (call.ourPartyId += `.${callTabId}`);

/** Makes it the call of the page. */
export function takeCall(call: MatrixCall): void {
  const store = useCallStore();
  unfollow();
  heedFirstReply(call);
  store.setMatrixCall(call);
  store.setActiveCall({ ...store.activeCall!, callId: call.callId });
  unfollow = followCall(call, {
    onInvited: () =>
      timers.start("connecting", RING_MS + ANSWER_MS, () => call.hangup(CallErrorCode.InviteTimeout, false)),
    onAnswered: () => timers.start("connecting", CONNECTING_MS, () => call.hangup(CallErrorCode.IceFailed, false)),
    onConnected: () => timers.clear("connecting"),
    onAnswerLost: () => fail(new Error("The answer could not be sent")),
    onOver: (progress) => noteEnd(call, progress),
    onReplaced(successor) {
      tellTabsApart(successor);
      takeCall(successor);
    },
  });
}

/** Ends the call here and tells nobody. */
export const endSilently = (call: MatrixCall): void =>
  call.onAnsweredElsewhere({} as Parameters<MatrixCall["onAnsweredElsewhere"]>[0]);

/** Ends the call, and tells whoever knows of it. */
export function hangUp(call: MatrixCall): void {
  if (isAnnounced(call)) return call.hangup(CallErrorCode.UserHangup, false);
  endSilently(call);
  // Our answer has not gone out yet: they hear it ring, and take nothing else for the end.
  if (call.direction === CallDirection.Inbound) tell(call, "m.call.reject");
}

/** Somebody else calls meanwhile. */
export function refuseAsBusy(call: MatrixCall): void {
  endSilently(call);
  tell(call, "m.call.reject", CallErrorCode.UserBusy);
}

function noteEnd(call: MatrixCall, progress: CallProgress): void {
  const text = endingText(call, progress);
  const isFailure = text === "call.failed" || text === "call.error.connectionLost";
  finish(isFailure ? "failed" : "ended", isFailure ? 2000 : 1500);
  if (text) say(text, isFailure ? "error" : "info");
  if (call.hangupReason !== CallErrorCode.AnsweredElsewhere) playEndTone();
}

/** Nothing for who has ended the call, or did not get to answer it. */
function endingText({ hangupReason, hangupParty }: MatrixCall, progress: CallProgress): TextKey | undefined {
  const isOurs = useCallStore().activeCall?.direction === "outgoing";
  switch (hangupReason) {
    case CallErrorCode.AnsweredElsewhere:
      return undefined;
    case CallErrorCode.InviteTimeout:
      return isOurs ? "call.noAnswer" : undefined;
    case CallErrorCode.UserBusy:
      return isOurs ? "call.busy" : undefined;
    case CallErrorCode.UserHangup:
      if (hangupParty === CallParty.Local) return undefined;
      if (progress !== "ringing") return "call.ended";
      return isOurs ? "call.declined" : undefined;
    default:
      return progress === "connected" ? "call.error.connectionLost" : "call.failed";
  }
}

/** Lets go of all that a call holds. Its outcome is shown for `keptMs`. */
export function finish(status: "ended" | "failed", keptMs: number): void {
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
  store.scheduleClearCall(keptMs);
}

/** Tells why there is no call. Who rings must not wait for it. */
export function fail(cause: unknown): void {
  console.warn("[call-service] no call:", cause);
  const { matrixCall: call } = useCallStore();
  finish("failed", 1500);
  const isRinging = call?.state === CallState.Ringing;
  // another device may have one, and rings on
  const hasNoMicrophone = cause instanceof PermissionDeniedError && cause.reason === "no_input_device";
  if (isRinging && hasNoMicrophone) endSilently(call);
  else if (isRinging) call.reject();
  else if (call) hangUp(call);
  explain(cause);
}

function explain(cause: unknown): void {
  const isOurs = useCallStore().activeCall?.direction === "outgoing";
  if (cause instanceof PermissionDeniedError) {
    const { device, reason, conflicting } = cause;
    permissionDeniedInfo.value = { device, reason, conflicting };
  } else if (cause === "call.callInOtherTab") say(cause, "error");
  else toastFailure(isOurs ? "bugReport.ctx.placeCall" : "bugReport.ctx.answerCall", cause);
}
