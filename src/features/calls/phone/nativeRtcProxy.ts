/**
 * Implements the browser's `RTCPeerConnection` with the WebRTC of the Android shell, as far as the Matrix library relies
 * on it.
 */
import { type Description, NativeWebRTC, type NativeWebRTCEvents } from "#shared/native/nativeWebRtc";
import { IceWatchdog } from "./iceWatchdog";
import { setStreamId, createPlaceholderTrack } from "./placeholderTracks";

const GATHERING_TIMEOUT_MS = 500;
const RESTART_ICE_DEBOUNCE_MS = 3000;

const CONNECTION_STATES: Partial<Record<RTCIceConnectionState, RTCPeerConnectionState>> = {
  connected: "connected",
  completed: "connected",
  failed: "failed",
  disconnected: "disconnected",
  closed: "closed",
};

interface Sender {
  track: MediaStreamTrack | null;
  replaceTrack(track: MediaStreamTrack | null): Promise<void>;
}

let count = 0;

export class NativeRTCProxy extends EventTarget {
  iceGatheringState: RTCIceGatheringState = "new";
  iceConnectionState: RTCIceConnectionState = "new";
  connectionState: RTCPeerConnectionState = "new";
  signalingState: RTCSignalingState = "stable";
  localDescription: RTCSessionDescription | null = null;
  remoteDescription: RTCSessionDescription | null = null;

  private readonly peerId = `pc_${++count}_${Date.now()}`;
  private readonly ready: Promise<void>;
  private readonly subscriptions: { remove(): Promise<void> }[] = [];
  private readonly watchdog = new IceWatchdog(this, () => this.fire("connectiondead"));
  private readonly localStreams: MediaStream[] = [];
  private readonly remoteStreams = new Map<string, MediaStream>();
  /** The library looks up its senders here. */
  private transceivers: { sender: Sender; direction: RTCRtpTransceiverDirection }[] = [];
  private gathering: ReturnType<typeof setTimeout> | undefined;
  private lastRestart = 0;
  private isNegotiationDue = false;
  private isApplyingDescription = false;
  private readonly newTracks: object[] = [];

  constructor(configuration: RTCConfiguration = {}) {
    super();
    this.ready = this.open(configuration);
    this.ready.catch((error: unknown) => console.error("[NativeRTCProxy] Failed to initialize:", error));
  }

  private async open({ iceServers = [], iceTransportPolicy = "all" }: RTCConfiguration): Promise<void> {
    await NativeWebRTC.createPeerConnection({
      peerId: this.peerId,
      iceServers: iceServers.map(({ urls, username, credential }) => ({ urls, username, credential })),
      iceTransportPolicy,
    });
    await this.listen("onIceCandidate", (candidate) => this.onCandidate(candidate));
    await this.listen("onIceConnectionStateChange", ({ state }) => this.onIceState(state));
    await this.listen("onTrack", (track) => this.onTrack(track));
    await this.listen("onRenegotiationNeeded", () => this.fire("negotiationneeded"));
  }

  private async listen<E extends "onIceCandidate" | "onIceConnectionStateChange" | "onTrack" | "onRenegotiationNeeded">(
    event: E,
    listener: (data: NativeWebRTCEvents[E]) => void,
  ): Promise<void> {
    const subscription = await NativeWebRTC.addListener(event, (data) => {
      if (data.peerId === this.peerId && !this.isClosed) listener(data);
    });
    if (this.isClosed) void subscription.remove();
    else this.subscriptions.push(subscription);
  }

  private get isClosed(): boolean {
    return this.signalingState === "closed";
  }

  private fire(type: string, details: object = {}): void {
    const event = Object.assign(new Event(type), details);
    (this as unknown as Record<string, ((event: Event) => void) | undefined>)[`on${type}`]?.(event);
    this.dispatchEvent(event);
  }

  private onCandidate({ candidate, sdpMid, sdpMLineIndex }: NativeWebRTCEvents["onIceCandidate"]): void {
    this.setGatheringState("gathering");
    this.fire("icecandidate", { candidate: new RTCIceCandidate({ candidate, sdpMid, sdpMLineIndex }) });
    clearTimeout(this.gathering);
    // the shell does not report the end of gathering
    this.gathering = setTimeout(() => {
      this.fire("icecandidate", { candidate: null });
      this.setGatheringState("complete");
    }, GATHERING_TIMEOUT_MS);
  }

  private setGatheringState(state: RTCIceGatheringState): void {
    if (this.iceGatheringState === state) return;
    this.iceGatheringState = state;
    this.fire("icegatheringstatechange");
  }

  private onIceState(state: RTCIceConnectionState): void {
    this.iceConnectionState = state;
    this.connectionState = CONNECTION_STATES[state] ?? this.connectionState;
    this.fire("iceconnectionstatechange");
    this.fire("connectionstatechange");
    this.watchdog.onStateChange(state);
  }

  /** Collects all tracks of a stream before the "track" events: the library reads a stream only once. */
  private onTrack({ kind, streamId = "" }: NativeWebRTCEvents["onTrack"]): void {
    const track = createPlaceholderTrack(kind);
    const stream = this.remoteStreams.get(streamId) ?? new MediaStream();
    stream.addTrack(track);
    if (streamId) this.remoteStreams.set(streamId, setStreamId(stream, streamId));
    const receiver = { track };
    this.newTracks.push({ track, streams: [stream], receiver, transceiver: { receiver } });
    if (!this.isApplyingDescription) this.announceTracks();
  }

  private announceTracks(): void {
    for (const details of this.newTracks.splice(0)) this.fire("track", details);
  }

  createOffer = () => this.createDescription(NativeWebRTC.createOffer);
  createAnswer = () => this.createDescription(NativeWebRTC.createAnswer);

  private async createDescription(create: (peer: { peerId: string }) => Promise<Description>): Promise<Description> {
    await this.ready;
    const { sdp, type } = await create({ peerId: this.peerId });
    // The library sends the purpose of each local stream by id, so the streams need the ids of the description.
    const ids = new Set([...sdp.matchAll(/^a=msid:(\S+)\s+\S/gm)].map(([, id]) => id));
    [...ids].slice(0, this.localStreams.length).forEach((id, i) => setStreamId(this.localStreams[i], id));
    return { sdp, type };
  }

  async setLocalDescription({ sdp = "", type = "offer" }: Partial<Description>): Promise<void> {
    await this.ready;
    await NativeWebRTC.setLocalDescription({ peerId: this.peerId, sdp, type });
    this.localDescription = new RTCSessionDescription({ sdp, type });
    this.updateSignalingState();
  }

  async setRemoteDescription({ sdp = "", type = "answer" }: Partial<Description>): Promise<void> {
    await this.ready;
    this.isApplyingDescription = true;
    await NativeWebRTC.setRemoteDescription({ peerId: this.peerId, sdp, type }).finally(() => {
      this.isApplyingDescription = false;
      this.announceTracks();
    });
    this.remoteDescription = new RTCSessionDescription({ sdp, type });
    this.updateSignalingState();
  }

  private updateSignalingState(): void {
    if (this.isClosed) return;
    const { localDescription: local, remoteDescription: remote } = this;
    if (local && remote) this.signalingState = "stable";
    else this.signalingState = local ? "have-local-offer" : "have-remote-offer";
    this.fire("signalingstatechange");
  }

  async addIceCandidate(init?: RTCIceCandidateInit | null): Promise<void> {
    if (!init?.candidate) return;
    await this.ready;
    const { candidate, sdpMid, sdpMLineIndex } = init;
    await NativeWebRTC.addIceCandidate({
      peerId: this.peerId,
      candidate,
      sdpMid: sdpMid ?? "",
      sdpMLineIndex: sdpMLineIndex ?? 0,
    });
  }

  addTrack(track: MediaStreamTrack, ...streams: MediaStream[]): Sender {
    for (const stream of streams) if (!this.localStreams.includes(stream)) this.localStreams.push(stream);
    const sender: Sender = { track, replaceTrack: async (other) => void (sender.track = other) };
    this.transceivers.push({ sender, direction: "sendrecv" });
    this.scheduleNegotiation();
    return sender;
  }

  /** One event for all tracks that are added together, since the library makes an offer for each event. */
  private scheduleNegotiation(): void {
    if (this.isNegotiationDue) return;
    this.isNegotiationDue = true;
    queueMicrotask(() => {
      this.isNegotiationDue = false;
      const isAnswering = !!this.remoteDescription && !/^(connected|completed)$/.test(this.iceConnectionState);
      if (!this.isClosed && !isAnswering) this.fire("negotiationneeded");
    });
  }

  removeTrack(sender: Sender): void {
    this.transceivers = this.transceivers.filter((one) => one.sender !== sender);
  }

  getSenders = () => this.transceivers.map(({ sender }) => sender);
  getTransceivers = () => this.transceivers;
  getReceivers = () => [];
  addTransceiver = () => ({});
  createDataChannel = () => ({});

  /** The library and the watchdog may both request it. */
  restartIce(): void {
    if (this.isClosed || Date.now() - this.lastRestart < RESTART_ICE_DEBOUNCE_MS) return;
    this.lastRestart = Date.now();
    this.ready
      .then(() => (this.isClosed ? undefined : NativeWebRTC.restartIce({ peerId: this.peerId })))
      .catch((error: unknown) => console.warn("[NativeRTCProxy] restartIce failed:", error));
  }

  async getStats(): Promise<Map<string, object>> {
    try {
      await this.ready;
      return new Map(Object.entries((await NativeWebRTC.getStats({ peerId: this.peerId })).report));
    } catch (error) {
      console.warn("[NativeRTCProxy] getStats failed:", error);
      return new Map();
    }
  }

  close(): void {
    if (this.isClosed) return;
    this.iceConnectionState = this.connectionState = this.signalingState = "closed";
    clearTimeout(this.gathering);
    this.watchdog.end();
    NativeWebRTC.closePeerConnection({ peerId: this.peerId }).catch(() => {});
    for (const subscription of this.subscriptions) void subscription.remove();
  }
}
