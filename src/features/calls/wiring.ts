/** Keeps the store in step with a call of the library. */
import { CallDirection, CallErrorCode, CallEvent, CallState, type MatrixCall } from "matrix-js-sdk/lib/webrtc/call.js";
import { type CallFeed, CallFeedEvent } from "matrix-js-sdk/lib/webrtc/callFeed.js";
import { translate } from "#shared/i18n/index";
import { useToast } from "#shared/lib/page/toast";
import { isAndroid } from "#shared/native/platform";
import { watchAudio } from "./diagnostics";
import { holdOffers } from "./heldOffers";
import { useCallStore } from "./store";
import { startRingback, stopTones } from "./tones";

const WARNING_TEXTS = {
  no_inbound_audio: "call.warning.noInboundAudio",
  no_outbound_audio: "call.warning.noOutboundAudio",
} as const;

/** How far a call got. */
export type CallProgress = "ringing" | "answered" | "connected";

export interface CallFollower {
  /** It rings at theirs. */
  onInvited(): void;
  /** They should hear each other soon. */
  onAnswered(): void;
  onConnected(): void;
  /** The server has not taken our answer: it still rings at the caller's. */
  onAnswerLost(): void;
  onOver(progress: CallProgress): void;
  /** Both have called at once, and their call goes on in place of ours. */
  onReplaced(successor: MatrixCall): void;
}

/** Calls that the server has been told of: their end has to be told too. */
const announced = new WeakSet<MatrixCall>();
export const isAnnounced = (call: MatrixCall): boolean => announced.has(call);

/** The result ends it. */
export function followCall(call: MatrixCall, follower: CallFollower): () => void {
  const store = useCallStore();
  let progress: CallProgress = "ringing";
  let stopWatching: (() => void) | undefined;
  let feeds: CallFeed[] = [];

  function onState(state: CallState): void {
    if (state === CallState.Ended) {
      unfollow();
      return follower.onOver(progress);
    }
    if (state === CallState.Ringing) return follower.onAnswerLost();
    // Who answers finds the way before the caller has the answer. They hear each other once both have agreed on a key.
    const isConnected = state === CallState.Connected && call.peerConn?.connectionState === "connected";
    store.updateStatus(isConnected ? "connected" : "connecting");
    if (state === CallState.InviteSent) {
      startRingback();
      follower.onInvited();
    }
    if (state === CallState.Connecting && progress === "ringing") {
      progress = "answered";
      follower.onAnswered();
    }
    if (!isConnected || progress === "connected") return; // again after a short loss
    progress = "connected";
    stopTones();
    store.startTimer();
    follower.onConnected();
  }

  function onFeeds(): void {
    hearFeeds(call.getFeeds());
    updateFeeds(call);
  }
  const onChange = () => updateFeeds(call);

  function hearFeeds(current: CallFeed[]): void {
    for (const event of [CallFeedEvent.MuteStateChanged, CallFeedEvent.NewStream] as const) {
      for (const feed of feeds) feed.off(event, onChange);
      for (const feed of current) feed.on(event, onChange);
    }
    feeds = [...current];
  }

  function watch(connection: RTCPeerConnection): void {
    if (call.direction === CallDirection.Inbound && !isAndroid) holdOffers(connection); // by the library's rule it gives way
    // phones watch it themselves, and tell when there is no hope
    connection.addEventListener("connectiondead", () => call.hangup(CallErrorCode.IceFailed, false));
    const onConnection = () => call.state === CallState.Connected && onState(call.state);
    connection.addEventListener("connectionstatechange", onConnection);
    const stopAudio = watchAudio(connection, (warning) =>
      useToast().toast(translate(WARNING_TEXTS[warning]), "info", 5000),
    );
    stopWatching?.();
    stopWatching = () => {
      connection.removeEventListener("connectionstatechange", onConnection);
      stopAudio();
    };
  }

  function onReplaced(successor: MatrixCall): void {
    unfollow();
    follower.onReplaced(successor);
  }

  const onSending = () => void announced.add(call);

  function unfollow(): void {
    stopWatching?.();
    hearFeeds([]);
    call.off(CallEvent.State, onState);
    call.off(CallEvent.FeedsChanged, onFeeds);
    call.off(CallEvent.Replaced, onReplaced);
    call.off(CallEvent.SendVoipEvent, onSending);
    call.off(CallEvent.PeerConnectionCreated, watch);
  }

  // Once codecs have been chosen anew, Firefox offers a shared screen in a way that Chromium can't read.
  if (navigator.userAgent.includes("Firefox/")) Object.assign(call, { getRidOfRTXCodecs() {} });
  call.on(CallEvent.State, onState);
  call.on(CallEvent.FeedsChanged, onFeeds);
  call.on(CallEvent.Replaced, onReplaced);
  call.on(CallEvent.SendVoipEvent, onSending);
  call.on(CallEvent.PeerConnectionCreated, watch);
  if (call.peerConn) watch(call.peerConn);
  onFeeds();
  return unfollow;
}

/** Shows what the call sends and receives now. */
export function updateFeeds(call: MatrixCall): void {
  const store = useCallStore();
  store.setLocalStream(call.localUsermediaStream ?? null);
  store.setRemoteStream(call.remoteUsermediaStream ?? null);
  store.setLocalScreenStream(call.localScreensharingStream ?? null);
  store.setRemoteScreenStream(call.remoteScreensharingStream ?? null);
  store.screenSharing = call.isScreensharing();
  store.remoteScreenSharing = !!call.remoteScreensharingStream;
  store.remoteVideoMuted = call.remoteUsermediaFeed?.isVideoMuted() ?? true;
  if (call.localUsermediaFeed) {
    store.audioMuted = call.isMicrophoneMuted();
    store.videoMuted = call.isLocalVideoMuted();
  }
  const { activeCall } = store;
  const hasVideo = !store.remoteVideoMuted || (!!call.localUsermediaFeed && !store.videoMuted);
  if (activeCall && hasVideo) store.setActiveCall({ ...activeCall, type: "video" });
}
