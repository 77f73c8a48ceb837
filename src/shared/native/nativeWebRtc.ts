/** The Android shell's own WebRTC: it captures, connects, plays and shows calls. The web view holds the rest of the call. */
import { type PluginListenerHandle, registerPlugin } from "@capacitor/core";

interface Peer {
  /** Names one connection in all calls and events. */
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
  /** `streamId` is that of the other side's SDP. Comes before `setRemoteDescription` has settled. */
  onTrack: Peer & { kind: "audio" | "video"; streamId?: string; trackId: string };
  /** Also after `restartIce`: only a new offer carries a restart to the other side. */
  onRenegotiationNeeded: Peer;
}
interface CallEvents {
  onAudioError: { type: string; message: string };
  /** Pressed on the shell's call screen. */
  onNativeHangup: void;
  onNativeVideoToggle: { enabled: boolean };
}
export type NativeWebRTCEvents = PeerEvents & CallEvents;

export interface NativeWebRTCPlugin {
  /** What is captured is sent over every connection. */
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
  /** Entries as those of the standard, by their ids. */
  getStats(peer: Peer): Promise<{ report: Record<string, object> }>;
  /** Adds what is missing to what is captured already. */
  startLocalMedia(options: { hasVideo: boolean }): Promise<void>;
  /** What is off is neither heard nor seen by the other side. */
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
  /** Ends the capture too. */
  closeAllPeerConnections(): Promise<void>;
  addListener<E extends keyof NativeWebRTCEvents>(
    event: E,
    listener: (data: NativeWebRTCEvents[E]) => void,
  ): Promise<PluginListenerHandle>;
}

export const NativeWebRTC = registerPlugin<NativeWebRTCPlugin>("NativeWebRTC");
