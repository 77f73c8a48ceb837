/** Warns when no sound is sent or received, and logs statistics of the connection: types of candidates, never addresses. */
export type AudioWarning = "no_inbound_audio" | "no_outbound_audio";

const POLL_INTERVAL_MS = 3000;
const MAX_STALLED_POLLS = 3;

/** The fields used of the browser's statistics. */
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

/** Gives each warning once. Returns a function that stops watching. */
export function watchAudio(connection: RTCPeerConnection, warn: (warning: AudioWarning) => void): () => void {
  const flows = {
    no_outbound_audio: { bytes: 0, stalledPolls: 0 },
    no_inbound_audio: { bytes: 0, stalledPolls: 0 },
  };

  function checkFlow(warning: AudioWarning, bytes: number): void {
    const flow = flows[warning];
    if (connection.connectionState === "connected")
      flow.stalledPolls = bytes === flow.bytes ? flow.stalledPolls + 1 : 0;
    flow.bytes = bytes;
    if (flow.stalledPolls !== MAX_STALLED_POLLS) return;
    console.warn(`[WebRTC-Diag] ${warning} for ${(MAX_STALLED_POLLS * POLL_INTERVAL_MS) / 1000}s`);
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
    const candidateTypeOf = (id = "") => entries.get(id)?.candidateType;
    console.debug("[WebRTC-Diag]", connection.iceConnectionState, {
      audio: { sent, received, packetsLost, jitter },
      roundTrip: pair?.currentRoundTripTime,
      candidates: pair && `${candidateTypeOf(pair.localCandidateId)} - ${candidateTypeOf(pair.remoteCandidateId)}`,
      encryption: find("transport")?.dtlsState,
    });
    checkFlow("no_outbound_audio", sent);
    checkFlow("no_inbound_audio", received);
  }

  const timer = setInterval(
    () => void poll().catch((error: unknown) => console.warn("[WebRTC-Diag] no statistics:", error)),
    POLL_INTERVAL_MS,
  );
  const stop = () => clearInterval(timer);
  return stop;
}
