/** Watches whether sound flows both ways, and logs how the two are connected: kinds of addresses, never the addresses. */
export type AudioWarning = "no_inbound_audio" | "no_outbound_audio";

const POLL_MS = 3000;
const SILENT_POLLS = 3;

/** What is read of the browser's statistics. */
interface Entry {
  id: string;
  type: string;
  kind?: string;
  state?: string;
  bytesSent?: number;
  bytesReceived?: number;
  packetsLost?: number;
  jitter?: number;
  currentRoundTripTime?: number;
  localCandidateId?: string;
  remoteCandidateId?: string;
  candidateType?: string;
  dtlsState?: string;
}

/** Warns of each kind once. The result ends it. */
export function watchAudio(connection: RTCPeerConnection, warn: (warning: AudioWarning) => void): () => void {
  const flows = {
    no_outbound_audio: { bytes: 0, stuck: 0 },
    no_inbound_audio: { bytes: 0, stuck: 0 },
  };

  function judge(warning: AudioWarning, bytes: number): void {
    const flow = flows[warning];
    if (connection.connectionState === "connected") flow.stuck = bytes === flow.bytes ? flow.stuck + 1 : 0;
    flow.bytes = bytes;
    if (flow.stuck !== SILENT_POLLS) return;
    console.warn(`[WebRTC-Diag] ${warning} for ${(SILENT_POLLS * POLL_MS) / 1000}s`);
    warn(warning);
  }

  async function poll(): Promise<void> {
    if (connection.connectionState === "closed") return stop();
    const entries = new Map<string, Entry>();
    (await connection.getStats()).forEach((entry: Entry) => entries.set(entry.id, entry));
    const find = (type: string, kind?: string) =>
      [...entries.values()].find((entry) => entry.type === type && (!kind || entry.kind === kind));
    const sent = find("outbound-rtp", "audio")?.bytesSent ?? 0;
    const { bytesReceived: received = 0, packetsLost = 0, jitter = 0 } = find("inbound-rtp", "audio") ?? {};
    const pair = [...entries.values()].find(({ type, state }) => type === "candidate-pair" && state === "succeeded");
    const kindOf = (id = "") => entries.get(id)?.candidateType;
    console.debug("[WebRTC-Diag]", connection.iceConnectionState, {
      audio: { sent, received, packetsLost, jitter },
      roundTrip: pair?.currentRoundTripTime,
      way: pair && `${kindOf(pair.localCandidateId)} - ${kindOf(pair.remoteCandidateId)}`,
      encryption: find("transport")?.dtlsState,
    });
    judge("no_outbound_audio", sent);
    judge("no_inbound_audio", received);
  }

  const timer = setInterval(
    () => void poll().catch((error: unknown) => console.warn("[WebRTC-Diag] no statistics:", error)),
    POLL_MS,
  );
  const stop = () => clearInterval(timer);
  return stop;
}
