/** The Android shell's native WebRTC plugin. It captures, connects, plays and shows calls; the web view does the signalling. */
import { type PluginListenerHandle, registerPlugin } from "@capacitor/core";

interface Peer {
  /** The id of the connection. */
  peerId: string;
}
export interface Description {
  sdp: string;
  type: RTCSdpType;
}
interface Candidate {
  candidate: string;
  sdpMid: string;
  sdpMLineIndex: number;
}

interface PeerEvents {
  onIceCandidate: Peer & Candidate;
  onIceConnectionStateChange: Peer & { state: RTCIceConnectionState };
  /** `streamId` is from the peer's SDP. Fires before `setRemoteDescription` resolves. */
  onTrack: Peer & { kind: "audio" | "video"; streamId?: string; trackId: string };
  /** A new offer has to be sent, also after `restartIce`: the peer learns of a restart by it. */
  onRenegotiationNeeded: Peer;
}
interface CallEvents {
  onAudioError: { type: string; message: string };
  /** A button on the shell's call screen was pressed. */
  onNativeHangup: void;
  onNativeVideoToggle: { enabled: boolean };
}
export type NativeWebRTCEvents = PeerEvents & CallEvents;

export interface NativeWebRTCPlugin {
  /** The captured tracks are sent over every connection. */
  createPeerConnection(
    options: Peer & {
      iceServers: { urls: string | string[]; username?: string; credential?: string }[];
      iceTransportPolicy: RTCIceTransportPolicy;
    },
  ): Promise<void>;
  createOffer(peer: Peer): Promise<Description>;
  createAnswer(peer: Peer): Promise<Description>;
  setLocalDescription(description: Peer & Description): Promise<void>;
  setRemoteDescription(description: Peer & Description): Promise<void>;
  addIceCandidate(candidate: Peer & Candidate): Promise<void>;
  restartIce(peer: Peer): Promise<void>;
  closePeerConnection(peer: Peer): Promise<void>;
  /** The entries of an `RTCStatsReport` by id. */
  getStats(peer: Peer): Promise<{ report: Record<string, object> }>;
  /** Captures the missing tracks. */
  startLocalMedia(options: { hasVideo: boolean }): Promise<void>;
  /** A disabled track sends silence or a black picture. */
  setLocalTrackEnabled(options: { kind: string; enabled: boolean }): Promise<void>;
  launchCallUI(call: {
    callerName: string;
    callType: "voice" | "video";
    callId: string;
    direction: "incoming" | "outgoing";
  }): Promise<void>;
  updateCallStatus(options: { status: "Connected"; duration: "" }): Promise<void>;
  updateRemoteVideoState(options: { muted: boolean }): Promise<void>;
  dismissCallUI(): Promise<void>;
  /** Closes the connections, and stops microphone and camera. */
  closeAllPeerConnections(): Promise<void>;
  addListener<E extends keyof NativeWebRTCEvents>(
    event: E,
    listener: (data: NativeWebRTCEvents[E]) => void,
  ): Promise<PluginListenerHandle>;
}

export const NativeWebRTC = registerPlugin<NativeWebRTCPlugin>("NativeWebRTC");
