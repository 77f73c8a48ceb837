/** Updates the store from the events of a call of the Matrix library, and reports its progress. */
import { CallDirection, CallErrorCode, CallEvent, CallState, type MatrixCall } from "matrix-js-sdk/lib/webrtc/call.js";
import { type CallFeed, CallFeedEvent } from "matrix-js-sdk/lib/webrtc/callFeed.js";
import { translate } from "#shared/i18n/index";
import { useToast } from "#shared/lib/page/toast";
import { isAndroid } from "#shared/native/platform";
import { watchAudio } from "./diagnostics";
import { deferOffers } from "./deferredOffers";
import { useCallStore } from "./store";
import { startRingback, stopTones } from "./tones";

const WARNING_TEXTS = {
  no_inbound_audio: "call.warning.noInboundAudio",
  no_outbound_audio: "call.warning.noOutboundAudio",
} as const;

/** How far a call got. */
export type CallProgress = "ringing" | "answered" | "connected";

export interface CallFollower {
  /** The other side rings. */
  onInvited(): void;
  /** The call was answered, and the connection is being set up. */
  onAnswered(): void;
  onConnected(): void;
  /** The server did not accept the answer: the caller still hears it ring. */
  onAnswerLost(): void;
  onEnded(progress: CallProgress): void;
  /** Both people called each other at once, and the other's call continues. */
  onReplaced(successor: MatrixCall): void;
}

/** Calls of which the other side may know: their end has to be sent as well. */
const withSentEvents = new WeakSet<MatrixCall>();
export const hasSentEvents = (call: MatrixCall): boolean => withSentEvents.has(call);

/** Returns a function that stops following. */
export function followCall(call: MatrixCall, follower: CallFollower): () => void {
  const store = useCallStore();
  let progress: CallProgress = "ringing";
  let stopWatching: (() => void) | undefined;
  let feeds: CallFeed[] = [];

  function onState(state: CallState): void {
    if (state === CallState.Ended) {
      unfollow();
      return follower.onEnded(progress);
    }
    if (state === CallState.Ringing) return follower.onAnswerLost();
    // The called side connects before the caller has the answer. Sound flows only once the encryption is agreed on.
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
    if (!isConnected || progress === "connected") return; // not again after a reconnection
    progress = "connected";
    stopTones();
    store.startTimer();
    follower.onConnected();
  }

  function onFeeds(): void {
    listenToFeeds(call.getFeeds());
    updateFeeds(call);
  }
  const onChange = () => updateFeeds(call);

  function listenToFeeds(current: CallFeed[]): void {
    for (const event of [CallFeedEvent.MuteStateChanged, CallFeedEvent.NewStream] as const) {
      for (const feed of feeds) feed.off(event, onChange);
      for (const feed of current) feed.on(event, onChange);
    }
    feeds = [...current];
  }

  function watchConnection(connection: RTCPeerConnection): void {
    // in the library the called side is the polite one
    if (call.direction === CallDirection.Inbound && !isAndroid) deferOffers(connection);
    // fired by the Android implementation's watchdog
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

  const onSending = () => void withSentEvents.add(call);

  function unfollow(): void {
    stopWatching?.();
    listenToFeeds([]);
    call.off(CallEvent.State, onState);
    call.off(CallEvent.FeedsChanged, onFeeds);
    call.off(CallEvent.Replaced, onReplaced);
    call.off(CallEvent.SendVoipEvent, onSending);
    call.off(CallEvent.PeerConnectionCreated, watchConnection);
  }

  // When the library changes the codecs, Firefox offers a shared screen in a form that Chromium can't read.
  if (navigator.userAgent.includes("Firefox/")) Object.assign(call, { getRidOfRTXCodecs() {} });
  call.on(CallEvent.State, onState);
  call.on(CallEvent.FeedsChanged, onFeeds);
  call.on(CallEvent.Replaced, onReplaced);
  call.on(CallEvent.SendVoipEvent, onSending);
  call.on(CallEvent.PeerConnectionCreated, watchConnection);
  if (call.peerConn) watchConnection(call.peerConn);
  onFeeds();
  return unfollow;
}

/** Copies the streams and mute states of the call to the store. */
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
