/** Records from the microphone and camera into a file. */
import type { Recording, RecordingKind } from "#entities/chat/drafts/index";
import { completeRecording } from "#shared/lib/media/firefoxRecording";
import { captureMedia } from "#shared/native/captureMedia";
import { followLevels } from "./levels";

export interface Recorder {
  stream: MediaStream;
  /** Milliseconds until the browser granted the devices. */
  waitedMs: number;
  /** Length of the recording so far. */
  seconds(): number;
  /** Turns the devices off. */
  stop(): void;
  /** Resolves after `stop`, or when a device is unplugged. Undefined if nothing was recorded. */
  result: Promise<Recording | undefined>;
}

const KINDS = {
  voice: {
    constraints: { audio: { echoCancellation: true, noiseSuppression: true, autoGainControl: true } },
    types: ["audio/webm;codecs=opus", "audio/mp4"],
    timesliceMs: undefined,
    namePrefix: "voice",
    mp4Extension: "m4a",
  },
  circle: {
    constraints: { audio: true, video: { facingMode: "user", width: { ideal: 480 }, height: { ideal: 480 } } },
    types: [
      "video/mp4;codecs=avc1.42E01E,mp4a.40.2",
      "video/webm;codecs=vp9,opus",
      "video/webm;codecs=vp8,opus",
      "video/webm",
    ],
    timesliceMs: 1000,
    namePrefix: "video_circle",
    mp4Extension: "mp4",
  },
};

/** Some phones don't fire "stop", or deliver the last part after it. */
const STOP_TIMEOUT_MS = 3000;
const LAST_CHUNK_DELAY_MS = 100;
const wait = (ms: number) => new Promise<void>((resolve) => setTimeout(resolve, ms));

const turnOff = (stream: MediaStream) => stream.getTracks().forEach((track) => track.stop());

/** Rejects with the browser's error if a device is denied or missing. */
export async function openRecorder(kind: RecordingKind): Promise<Recorder> {
  const askedAt = performance.now();
  const stream = await captureMedia(KINDS[kind].constraints);
  const waitedMs = performance.now() - askedAt;
  try {
    const tracks = [stream.getAudioTracks()[0], ...(kind === "circle" ? [stream.getVideoTracks()[0]] : [])];
    if (!tracks.every((track) => track?.enabled)) throw new DOMException("No usable tracks", "NotFoundError");
    return { waitedMs, ...record(kind, stream) };
  } catch (error) {
    turnOff(stream);
    throw error;
  }
}

function record(kind: RecordingKind, stream: MediaStream): Omit<Recorder, "waitedMs"> {
  const { types, timesliceMs, namePrefix, mp4Extension } = KINDS[kind];
  const mimeType = types.find((type) => MediaRecorder.isTypeSupported(type)); // if it is undefined, the browser chooses
  const recorder = new MediaRecorder(stream, { mimeType });
  const chunks: Blob[] = [];
  let startedAt: number | undefined; // the recording begins with the first picture, which can take a second
  let length: number | undefined;
  const seconds = () => length ?? (startedAt === undefined ? 0 : (performance.now() - startedAt) / 1000);
  let resolveStop = () => {};
  const hasStopped = new Promise<void>((resolve) => (resolveStop = resolve));

  recorder.onstart = () => (startedAt = performance.now());
  recorder.ondataavailable = ({ data }) => data.size && chunks.push(data);
  recorder.onstop = resolveStop;
  recorder.start(timesliceMs);
  const canMeasure = "AudioContext" in window; // missing in some privacy browsers
  const endLevels = kind === "voice" && canMeasure ? followLevels(stream) : undefined;

  function stop(): void {
    if (length !== undefined) return;
    length = seconds();
    if (recorder.state !== "inactive") recorder.stop();
    turnOff(stream);
    setTimeout(resolveStop, STOP_TIMEOUT_MS);
  }
  for (const track of stream.getTracks()) track.onended = stop;

  async function finish(): Promise<Recording | undefined> {
    await hasStopped;
    stop();
    const waveform = endLevels?.();
    await wait(LAST_CHUNK_DELAY_MS);
    if (!chunks.length) return undefined;
    const type = recorder.mimeType || mimeType || chunks[0].type;
    let extension = "webm";
    if (type.includes("mp4")) extension = mp4Extension;
    else if (type.includes("ogg")) extension = "ogg";
    const complete = await completeRecording(new Blob(chunks, { type }), seconds());
    const file = new File([complete], `${namePrefix}_${Date.now()}.${extension}`, { type });
    return { kind, file, seconds: seconds(), waveform };
  }
  return { stream, seconds, stop, result: finish() };
}
