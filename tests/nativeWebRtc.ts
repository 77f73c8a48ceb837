/** Fakes the phone's plugins for calls. The WebRTC plugin uses the browser's own WebRTC. */
import type { Page } from "playwright";
import { phoneShell, voidMethods } from "./shells";

const granted = { granted: true };
const callPlugins = {
  NativeCall: {
    ...voidMethods(
      "reportIncomingCall ensureIncomingCallVisible reportOutgoingCall reportCallConnected reportCallEnded",
    ),
    ...voidMethods("startAudioRouting stopAudioRouting forceStopAudio setAudioDevice"),
    requestAudioPermission: granted,
    requestCameraPermission: granted,
    getPendingAnswer: {},
    getPendingReject: {},
    probeAudioAvailability: { available: true, hasInput: true, canInit: true, conflicting: [] },
    getAudioDevices: { active: "speaker", devices: [] },
    getAudioStatus: { mode: "MODE_NORMAL" },
  },
  NativeWebRTC: {
    ...voidMethods(
      "createPeerConnection createOffer createAnswer setLocalDescription setRemoteDescription addIceCandidate",
    ),
    ...voidMethods(
      "restartIce closePeerConnection closeAllPeerConnections getStats startLocalMedia setLocalTrackEnabled",
    ),
    ...voidMethods("launchCallUI updateCallStatus updateRemoteVideoState dismissCallUI"),
  },
};

/** A phone shell that can make calls. */
export const phoneShellWithCalls =
  (answers: Parameters<typeof phoneShell>[0] = {}) =>
  async (page: Page) => {
    await phoneShell({ ...callPlugins, ...answers })(page);
    await page.addInitScript(playNativeWebRTC);
  };

function playNativeWebRTC(): void {
  const { RTCPeerConnection } = globalThis;
  const capture = navigator.mediaDevices.getUserMedia.bind(navigator.mediaDevices);
  const connections = new Map<string, RTCPeerConnection>();
  let media: MediaStream | undefined;
  const emit = (event: string, data: object) => shell.emit("NativeWebRTC", event, data);

  function attach(connection: RTCPeerConnection): void {
    const sent = connection.getSenders().map(({ track }) => track);
    for (const track of media?.getTracks() ?? []) if (!sent.includes(track)) connection.addTrack(track, media!);
  }

  type Options = { peerId: string } & Record<string, never>;
  const connectionOf = ({ peerId }: Options) => connections.get(peerId)!;
  const described = ({ sdp, type }: RTCSessionDescriptionInit) => ({ sdp, type });

  const plugin: Record<string, (options: Options) => unknown> = {
    createPeerConnection({ peerId, iceServers, iceTransportPolicy }) {
      const connection = new RTCPeerConnection({ iceServers, iceTransportPolicy, bundlePolicy: "max-bundle" });
      connections.set(peerId, connection);
      connection.onicecandidate = ({ candidate }) =>
        candidate?.candidate && emit("onIceCandidate", { peerId, ...candidate.toJSON() });
      connection.oniceconnectionstatechange = () =>
        emit("onIceConnectionStateChange", { peerId, state: connection.iceConnectionState });
      connection.ontrack = ({ track, streams: [stream] }) =>
        emit("onTrack", { peerId, kind: track.kind, streamId: stream?.id, trackId: track.id });
      connection.onnegotiationneeded = () =>
        connection.iceConnectionState !== "new" && emit("onRenegotiationNeeded", { peerId });
      attach(connection);
    },
    async startLocalMedia({ hasVideo }) {
      const has = (kind: string) => !!media?.getTracks().some((track) => track.kind === kind);
      const missing = { audio: !has("audio"), video: hasVideo && !has("video") };
      if (missing.audio || missing.video) {
        media ??= new MediaStream();
        for (const track of (await capture(missing)).getTracks()) media.addTrack(track);
      }
      connections.forEach(attach);
    },
    setLocalTrackEnabled({ kind, enabled }) {
      for (const track of media?.getTracks() ?? []) if (track.kind === kind) track.enabled = enabled;
    },
    createOffer: async (options) => described(await connectionOf(options).createOffer()),
    createAnswer: async (options) => described(await connectionOf(options).createAnswer()),
    setLocalDescription: ({ sdp, type, ...options }) =>
      connectionOf(options as Options).setLocalDescription({ sdp, type }),
    setRemoteDescription: ({ sdp, type, ...options }) =>
      connectionOf(options as Options).setRemoteDescription({ sdp, type }),
    addIceCandidate: ({ peerId, ...candidate }) => connections.get(peerId)!.addIceCandidate(candidate),
    restartIce: (options) => connectionOf(options).restartIce(),
    closePeerConnection(options) {
      connectionOf(options)?.close();
      connections.delete(options.peerId);
    },
    closeAllPeerConnections() {
      for (const track of media?.getTracks() ?? []) track.stop();
      media = undefined;
    },
    getStats: async (options) => ({ report: Object.fromEntries(await connectionOf(options).getStats()) }),
  };

  const { Capacitor } = globalThis as unknown as {
    Capacitor: { nativePromise(plugin: string, name: string, options: Options): Promise<unknown> };
  };
  const { nativePromise } = Capacitor;
  Capacitor.nativePromise = async (name, method, options) => {
    const answer = await nativePromise(name, method, options);
    return name === "NativeWebRTC" && plugin[method] ? plugin[method](options) : answer;
  };
}
