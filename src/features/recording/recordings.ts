/**
 * The running recording, and finished ones that are not sent yet. Each belongs to the room where it was started, also if the
 * user opens another one meanwhile. Unsent recordings are only in memory.
 */
import { ref, shallowReactive, shallowRef } from "vue";
import { sendAudio, sendVideoCircle } from "#entities/chat/actions/index";
import { type AccountDrafts, currentDrafts, type Recording, type RecordingKind } from "#entities/chat/drafts/index";
import type { TextKey } from "#shared/i18n/index";
import { warnBeforeUnload } from "#shared/lib/interaction/unloadWarning";
import { pausePlayback } from "#shared/lib/media/soloPlayback";
import { Timers } from "#shared/lib/async/timers";
import { openRecorder, type Recorder } from "./recorder";

/** Why a recording failed, ended early or was not sent. */
export type RecordingProblem = "micDenied" | "cameraDenied" | "micLost" | "cameraLost" | "unknown";

/**
 * If the start takes longer, the browser has asked for permission. The user had to release the button for that, so the recording
 * continues without holding it.
 */
const SLOW_START_MS = 500;
const MIN_SECONDS = 1;
export const MAX_CIRCLE_SECONDS = 60;

const IDLE = { state: "idle" as "idle" | "starting" | "recording" | "locked", roomId: "", seconds: 0 };
/** The state of the running recording, for the components. */
export const live = shallowReactive({ ...IDLE, stream: undefined as MediaStream | undefined });
/** The type that the record button is set to. */
export const kind = ref<RecordingKind>("voice");
export const problem = shallowRef<{ kind: RecordingProblem; report?: { context: TextKey; error: unknown } }>();

interface RunningRecording {
  /** Drafts of the account that was active at the start. */
  drafts?: AccountDrafts;
  roomId: string;
  kind: RecordingKind;
  recorder?: Recorder;
  isLocked: boolean;
  isReleased?: boolean;
  /** Chosen by the user. Undefined if the recording ended by itself. */
  outcome?: "send" | "keep" | "drop";
}
let current: RunningRecording | undefined;
warnBeforeUnload(() => current);
const clock = new Timers();

function clearRun(run: RunningRecording): void {
  if (current !== run) return;
  current = undefined;
  clock.clearAll();
  Object.assign(live, IDLE, { stream: undefined });
}

/** `isLocked`: the recording continues without holding the button. */
export async function startRecording(roomId: string, kind: RecordingKind, isLocked: boolean) {
  if (current) return;
  const run: RunningRecording = { drafts: currentDrafts(), roomId, kind, isLocked };
  current = run;
  Object.assign(live, { state: "starting", roomId });
  pausePlayback();
  try {
    run.recorder = await openRecorder(kind);
  } catch (error) {
    console.error(`Failed to start ${kind === "voice" ? "recording" : "video recording"}:`, error);
    if (current === run) problem.value = startProblem(error, kind);
    return clearRun(run);
  }
  const isSlow = run.recorder.waitedMs > SLOW_START_MS;
  if (run.isReleased && !run.isLocked && !isSlow) run.outcome = "drop";
  if (run.outcome) {
    run.recorder.stop();
    return clearRun(run);
  }
  showRun(run, run.recorder, isSlow);

  const recording = await run.recorder.result;
  clearRun(run);
  if (recording) await handleResult(run, recording);
  else if (run.outcome !== "drop" && run.recorder.seconds() >= MIN_SECONDS) problem.value = { kind: "unknown" };
}

function showRun(run: RunningRecording, recorder: Recorder, isSlow: boolean): void {
  Object.assign(live, { state: run.isLocked || isSlow ? "locked" : "recording", stream: recorder.stream });
  clock.repeat("seconds", 200, () => {
    live.seconds = Math.floor(recorder.seconds());
    if (run.kind === "circle" && live.seconds >= MAX_CIRCLE_SECONDS) finishRecording("send");
  });
}

function startProblem(error: unknown, kind: RecordingKind): typeof problem.value {
  const { name, message } = error as Error;
  const isDenied = /^(NotAllowed|PermissionDenied|(Devices)?NotFound)Error$/.test(name) || /permission/i.test(message);
  if (isDenied) return { kind: kind === "voice" ? "micDenied" : "cameraDenied" };
  const context = kind === "voice" ? "bugReport.ctx.voiceRecord" : "bugReport.ctx.videoRecord";
  return { kind: "unknown", report: { context, error } };
}

async function handleResult({ drafts, roomId, kind, outcome }: RunningRecording, recording: Recording): Promise<void> {
  if (outcome === "drop" || (outcome === "send" && recording.seconds < MIN_SECONDS)) return;
  if (outcome === "send" && drafts === currentDrafts()) return sendRecording(roomId, recording);
  drafts?.recordings.set(roomId, recording);
  if (!outcome) problem.value = { kind: kind === "voice" ? "micLost" : "cameraLost" };
}

/** Continues the recording after the button is released. */
export function lockRecording(): void {
  if (current) current.isLocked = true;
  if (live.state === "recording") live.state = "locked";
}

/** Call this when the button is released: it sends the recording unless it is locked. */
export function releaseRecording(): void {
  if (current) current.isReleased = true;
  if (live.state === "recording" && !current?.outcome) finishRecording("send");
}

/** Stops microphone and camera. "keep" leaves the recording unsent in its room. */
export function finishRecording(outcome: "send" | "keep" | "drop"): void {
  const run = current;
  if (!run) return;
  run.outcome = outcome;
  run.recorder?.stop();
  if (outcome !== "keep" || !run.recorder) clearRun(run);
}

export async function sendRecording(roomId: string, recording: Recording): Promise<void> {
  const { kind, file, seconds, waveform } = recording;
  const drafts = currentDrafts();
  drafts?.recordings.delete(roomId);
  const maxSeconds = kind === "circle" ? MAX_CIRCLE_SECONDS : Infinity;
  const duration = Math.min(Math.max(1, Math.round(seconds)), maxSeconds);
  try {
    const send = kind === "voice" ? sendAudio : sendVideoCircle;
    if (await send(roomId, file, { duration, waveform })) return;
  } catch (error) {
    console.error("[recording] not sent:", error); // for example when the database is not open yet
  }
  drafts?.recordings.set(roomId, recording);
  problem.value = { kind: "unknown" };
}
