/** Starts, answers and ends the page's call. There is one at a time. */
import type { MatrixClient } from "matrix-js-sdk";
import { CallState, type MatrixCall } from "matrix-js-sdk/lib/webrtc/call.js";
import { watch } from "vue";
import { getMatrixClientService, whenCallEventsSent } from "#entities/chat/matrix/index";
import { notifyNewMessage, useChatStore } from "#entities/chat/store/index";
import { translate } from "#shared/i18n/index";
import { sleep, withTimeout } from "#shared/lib/async/timeout";
import { isNative } from "#shared/native/platform";
import { torIsRequired } from "#shared/native/torChoice";
import { confirmRelay } from "./confirmRelay";
import {
  endAndNotify,
  endSilently,
  fail,
  finish,
  otherMembersOf,
  prepareFeed,
  refuseAsBusy,
  RING_TIMEOUT_MS,
  showToast,
  showCall,
  adoptCall,
  addTabToPartyId,
  timers,
} from "./session";
import { useCallStore, type CallType } from "./store";
import { isCallInOtherTab } from "./tabLock";
import { startIncomingRing, stopTones } from "./tones";

export { setAudioDevice, setVideoDevice, toggleCamera, toggleMute, toggleScreenShare } from "./controls";

const LEAVE_TIMEOUT_MS = 2000;
const MEMBERS_TIMEOUT_MS = 10_000;

/** A call from the person whom the user is about to call. It is answered instead. */
let crossingCall: MatrixCall | undefined;

/** The other joined members. A client that has just started may not know of new members yet, so the server is asked. */
async function fetchCallees(client: MatrixClient, roomId: string): Promise<string[]> {
  const known = otherMembersOf(roomId);
  if (known.length) return known;
  const { joined } = await withTimeout(client.getJoinedRoomMembers(roomId), MEMBERS_TIMEOUT_MS, "joined members");
  return Object.keys(joined).filter((userId) => userId !== client.getUserId());
}

export async function startCall(roomId: string, type: CallType): Promise<void> {
  const store = useCallStore();
  if (store.isInCall) return;
  const { client } = getMatrixClientService();
  if (!client?.supportsVoip()) return showToast("call.failed", "error");
  const callees = await fetchCallees(client, roomId).catch(() => undefined);
  if (!callees) return showToast("call.failed", "error");
  const [peerId, ...others] = callees;
  if (!peerId || others.length) return showToast("call.peerAbsent");
  if (!(await confirmRelay(client)) || store.isInCall) return;
  crossingCall = undefined;
  showCall({ callId: "", roomId, peerId, type, direction: "outgoing", status: "ringing" });
  const feed = await prepareFeed(client);
  if (!feed) return ifRinging(crossingCall)?.reject();
  const incoming = ifRinging(crossingCall);
  if (incoming) {
    adoptCall(incoming);
    return incoming.answerWithCallFeeds([feed]);
  }
  try {
    const call = client.createCall(roomId)!;
    call.invitee = peerId;
    addTabToPartyId(call);
    adoptCall(call);
    await call.placeCallWithCallFeeds([feed]);
  } catch (error) {
    client.getMediaHandler().stopUserMediaStream(feed.stream);
    fail(error);
  }
}

/** A running call can't move to a relay. It ends, and a new one asks whether a relay may be used. */
watch(torIsRequired, (required) => {
  const { activeCall, isInCall } = useCallStore();
  if (!required || !isInCall) return;
  hangup();
  void startCall(activeCall!.roomId, activeCall!.type);
});

const ifRinging = (call?: MatrixCall) => (call?.state === CallState.Ringing ? call : undefined);

/** Whether the call was connected, and the connection is lost. */
function hasLostPeer(): boolean {
  const { activeCall, callTimer } = useCallStore();
  return activeCall?.status === "connecting" && callTimer > 0;
}

export async function handleIncomingCall(call: MatrixCall): Promise<void> {
  const store = useCallStore();
  addTabToPartyId(call);
  if (await isCallInOtherTab(useChatStore().accountAddress)) return endSilently(call); // that tab answers as busy
  if (call.callHasEnded()) return;
  if (otherMembersOf(call.roomId).length > 1) return endSilently(call); // calls are for two
  const peerId = call.getOpponentMember()?.userId ?? "";
  const isSamePeer = store.activeCall?.peerId === peerId;
  // after a crash, the other person's device calls again and no longer knows the old call
  if (isSamePeer && hasLostPeer()) hangup();
  if (store.isInCall) {
    if (isSamePeer && !store.matrixCall) crossingCall = call;
    else refuseAsBusy(call);
    return;
  }
  const type = call.type === "video" ? "video" : "voice";
  const { roomId } = call;
  showCall({ callId: call.callId, roomId, peerId, type, direction: "incoming", status: "incoming" });
  adoptCall(call);
  timers.start("ringing", RING_TIMEOUT_MS, () => endSilently(call)); // other devices may ring on
  if (isNative) return; // the phone rings
  startIncomingRing();
  notifyIncomingCall(call, type);
}

/** Shows a notification until the call is answered or over. */
function notifyIncomingCall({ callId, roomId }: MatrixCall, type: CallType): void {
  const store = useCallStore();
  const notification = notifyNewMessage({
    roomId,
    title: store.activeCall?.peerName,
    body: translate(type === "video" ? "call.incomingVideo" : "call.incomingVoice"),
    fallbackTitle: translate("titleBar.appName"),
    isCall: true,
  });
  const isRinging = () => store.activeCall?.callId === callId && store.activeCall.status === "incoming";
  if (notification) watch(isRinging, () => notification.close(), { flush: "sync", once: true });
}

export async function answerCall(): Promise<void> {
  const store = useCallStore();
  const isIncoming = () => store.activeCall?.status === "incoming";
  // the client is missing for a moment while the account signs in again
  while (!getMatrixClientService().client && isIncoming()) await sleep(100);
  // another account's call is running there; this one goes on ringing
  if (await isCallInOtherTab()) return showToast("call.callInOtherTab", "error");
  const { client } = getMatrixClientService();
  if (!client || !(await confirmRelay(client)) || !isIncoming()) return;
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
  else endAndNotify(call);
  store.scheduleClearCall(3000);
}

/**
 * For when the page closes or the user leaves the account. Resolves once the hangup is sent. An incoming call goes on
 * ringing on other devices.
 */
export async function leaveCall(): Promise<void> {
  const store = useCallStore();
  const { matrixCall: call } = store;
  if (call?.state === CallState.Ringing) endSilently(call);
  else hangup();
  stopTones();
  store.clearCall();
  await withTimeout(whenCallEventsSent(), LEAVE_TIMEOUT_MS, "hanging up").catch(() => {});
}

addEventListener("pagehide", () => void leaveCall());
