/** Placing, taking and ending the one call of the page. */
import type { MatrixClient } from "matrix-js-sdk";
import { CallState, type MatrixCall } from "matrix-js-sdk/lib/webrtc/call.js";
import { watch } from "vue";
import { getMatrixClientService, whenCallEventsSent } from "#entities/chat/matrix/index";
import { notifyNewMessage, useChatStore } from "#entities/chat/store/index";
import { translate } from "#shared/i18n/index";
import { sleep, withTimeout } from "#shared/lib/async/timeout";
import { isNative } from "#shared/native/platform";
import { torIsRequired } from "#shared/native/torChoice";
import { agreesToRelay } from "./relayedCalls";
import {
  endSilently,
  fail,
  finish,
  hangUp,
  othersIn,
  prepareFeed,
  refuseAsBusy,
  RING_MS,
  say,
  showCall,
  takeCall,
  tellTabsApart,
  timers,
} from "./session";
import { useCallStore, type CallType } from "./store";
import { isCallInOtherTab } from "./tabLock";
import { startIncomingRing, stopTones } from "./tones";

export { setAudioDevice, setVideoDevice, toggleCamera, toggleMute, toggleScreenShare } from "./controls";

const LEAVING_MS = 2000;
const ASKING_MS = 10_000;

/** Whom we are about to call has been quicker: their call is answered in place of ours. */
let crossing: MatrixCall | undefined;

/** Who would hear it ring. The client may not have heard yet that they have joined: after its start it knows old rooms only. */
async function calledIn(client: MatrixClient, roomId: string): Promise<string[]> {
  const known = othersIn(roomId);
  if (known.length) return known;
  const { joined } = await withTimeout(client.getJoinedRoomMembers(roomId), ASKING_MS, "asking who has joined");
  return Object.keys(joined).filter((userId) => userId !== client.getUserId());
}

export async function startCall(roomId: string, type: CallType): Promise<void> {
  const store = useCallStore();
  if (store.isInCall) return;
  const { client } = getMatrixClientService();
  if (!client?.supportsVoip()) return say("call.failed", "error");
  const called = await calledIn(client, roomId).catch(() => undefined);
  if (!called) return say("call.failed", "error");
  const [peerId, ...more] = called;
  if (!peerId || more.length) return say("call.peerAbsent");
  if (!(await agreesToRelay(client)) || store.isInCall) return;
  crossing = undefined;
  showCall({ callId: "", roomId, peerId, type, direction: "outgoing", status: "ringing" });
  const feed = await prepareFeed(client);
  if (!feed) return ringing(crossing)?.reject();
  const theirs = ringing(crossing);
  if (theirs) {
    takeCall(theirs);
    return theirs.answerWithCallFeeds([feed]);
  }
  try {
    const call = client.createCall(roomId)!;
    call.invitee = peerId;
    tellTabsApart(call);
    takeCall(call);
    await call.placeCallWithCallFeeds([feed]);
  } catch (error) {
    client.getMediaHandler().stopUserMediaStream(feed.stream);
    fail(error);
  }
}

/** A connection can't change its way. So the call ends, and the person is asked whether to call anew by way of a relay. */
watch(torIsRequired, (required) => {
  const { activeCall, isInCall } = useCallStore();
  if (!required || !isInCall) return;
  hangup();
  void startCall(activeCall!.roomId, activeCall!.type);
});

const ringing = (call?: MatrixCall) => (call?.state === CallState.Ringing ? call : undefined);

/** They were connected and are no more. */
function hasLostPeer(): boolean {
  const { activeCall, callTimer } = useCallStore();
  return activeCall?.status === "connecting" && callTimer > 0;
}

export async function handleIncomingCall(call: MatrixCall): Promise<void> {
  const store = useCallStore();
  tellTabsApart(call);
  if (await isCallInOtherTab(useChatStore().accountAddress)) return endSilently(call); // that tab says whether it is busy
  if (call.callHasEnded()) return;
  if (othersIn(call.roomId).length > 1) return endSilently(call); // calls are for two
  const peerId = call.getOpponentMember()?.userId ?? "";
  const isSamePeer = store.activeCall?.peerId === peerId;
  if (isSamePeer && hasLostPeer()) hangup(); // they come back, as after a crash, and know nothing of the former call
  if (store.isInCall) {
    if (isSamePeer && !store.matrixCall) crossing = call;
    else refuseAsBusy(call);
    return;
  }
  const type = call.type === "video" ? "video" : "voice";
  const { roomId } = call;
  showCall({ callId: call.callId, roomId, peerId, type, direction: "incoming", status: "incoming" });
  takeCall(call);
  timers.start("ringing", RING_MS, () => endSilently(call)); // other devices may ring on
  if (isNative) return; // the phone rings
  startIncomingRing();
  const notice = notifyNewMessage({
    roomId,
    title: store.activeCall?.peerName,
    body: translate(type === "video" ? "call.incomingVideo" : "call.incomingVoice"),
    fallbackTitle: translate("titleBar.appName"),
  });
  const isRinging = () => store.activeCall?.callId === call.callId && store.activeCall.status === "incoming";
  if (notice) watch(isRinging, () => notice.close(), { flush: "sync", once: true });
}

export async function answerCall(): Promise<void> {
  const store = useCallStore();
  const isIncoming = () => store.activeCall?.status === "incoming";
  // there is none for a moment while the account signs in anew
  while (!getMatrixClientService().client && isIncoming()) await sleep(100);
  if (await isCallInOtherTab()) return say("call.callInOtherTab", "error"); // of another account: this one rings on
  const { client } = getMatrixClientService();
  if (!client || !(await agreesToRelay(client)) || !isIncoming()) return;
  timers.clear("ringing");
  stopTones();
  store.updateStatus("connecting");
  const feed = await prepareFeed(client);
  if (feed) store.matrixCall?.answerWithCallFeeds([feed]);
}

export function rejectCall(): void {
  const store = useCallStore();
  const { matrixCall: call } = store;
  if (call?.state === CallState.Ringing) call.reject();
  else hangup();
  store.clearCall();
}

export function hangup(): void {
  const store = useCallStore();
  const { matrixCall: call } = store;
  if (!store.isInCall) return;
  if (call?.state === CallState.Ringing) return rejectCall();
  if (!call) finish("ended", 0);
  else hangUp(call);
  store.scheduleClearCall(3000);
}

/** The page closes or the account is left. Resolves when the other side has been told; what only rings here may ring on. */
export async function leaveCall(): Promise<void> {
  const store = useCallStore();
  const { matrixCall: call } = store;
  if (call?.state === CallState.Ringing) endSilently(call);
  else hangup();
  stopTones();
  store.clearCall();
  await withTimeout(whenCallEventsSent(), LEAVING_MS, "hanging up").catch(() => {});
}

addEventListener("pagehide", () => void leaveCall());
