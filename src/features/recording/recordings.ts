/**
 * What is being recorded, and what was recorded and not sent yet. It belongs to the page and to the room where it began:
 * wherever the user goes meanwhile, it never reaches another one. Recorded notes wait in their rooms, in memory only.
 */
import { ref, shallowReactive, shallowRef } from "vue";
import { sendAudio, sendVideoCircle } from "#entities/chat/actions/index";
import { type AccountDrafts, currentDrafts, type Recording, type RecordingKind } from "#entities/chat/drafts/index";
import type { TextKey } from "#shared/i18n/index";
import { warnBeforeUnload } from "#shared/lib/interaction/unloadWarning";
import { pausePlayback } from "#shared/lib/media/soloPlayback";
import { Timers } from "#shared/lib/async/timers";
import { openRecorder, type Recorder } from "./recorder";

/** Why nothing is recorded any more, or nothing was sent. */
export type RecordingProblem = "micDenied" | "cameraDenied" | "micLost" | "cameraLost" | "unknown";

/** Slower starts had to ask the user, who has let go of the button meanwhile. */
const SLOW_START_MS = 500;
const MIN_SECONDS = 1;
export const MAX_CIRCLE_SECONDS = 60;

const NOTHING = { state: "idle" as "idle" | "starting" | "recording" | "locked", roomId: "", seconds: 0 };
export const live = shallowReactive({ ...NOTHING, stream: undefined as MediaStream | undefined });
/** What the button records. */
export const kind = ref<RecordingKind>("voice");
export const problem = shallowRef<{ kind: RecordingProblem; report?: { context: TextKey; error: unknown } }>();

interface Run {
  /** Of the account that records. */
  drafts?: AccountDrafts;
  roomId: string;
  kind: RecordingKind;
  recorder?: Recorder;
  isLocked: boolean;
  isReleased?: boolean;
  /** What the user wants with it. */
  outcome?: "send" | "keep" | "drop";
}
let current: Run | undefined;
warnBeforeUnload(() => current);
const clock = new Timers();

function leaveRun(run: Run): void {
  if (current !== run) return;
  current = undefined;
  clock.clearAll();
  Object.assign(live, NOTHING, { stream: undefined });
}

/** `isLocked`: nobody holds the button. */
export async function startRecording(roomId: string, kind: RecordingKind, isLocked: boolean) {
  if (current) return;
  const run: Run = (current = { drafts: currentDrafts(), roomId, kind, isLocked });
  Object.assign(live, { state: "starting", roomId });
  pausePlayback();
  try {
    run.recorder = await openRecorder(kind);
  } catch (error) {
    console.error(`Failed to start ${kind === "voice" ? "recording" : "video recording"}:`, error);
    if (current === run) problem.value = startProblem(error, kind);
    return leaveRun(run);
  }
  const isSlow = run.recorder.waited > SLOW_START_MS;
  if (run.isReleased && !run.isLocked && !isSlow) run.outcome = "drop";
  if (run.outcome) {
    run.recorder.stop();
    return leaveRun(run);
  }
  showRun(run, run.recorder, isSlow);

  const recording = await run.recorder.result;
  leaveRun(run);
  if (recording) await settle(run, recording);
  else if (run.outcome !== "drop" && run.recorder.seconds() >= MIN_SECONDS) problem.value = { kind: "unknown" };
}

function showRun(run: Run, recorder: Recorder, isSlow: boolean): void {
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

async function settle({ drafts, roomId, kind, outcome }: Run, recording: Recording): Promise<void> {
  if (outcome === "drop" || (outcome === "send" && recording.seconds < MIN_SECONDS)) return;
  if (outcome === "send" && drafts === currentDrafts()) return sendRecording(roomId, recording);
  drafts?.recordings.set(roomId, recording);
  if (!outcome) problem.value = { kind: kind === "voice" ? "micLost" : "cameraLost" };
}

/** The user goes on without holding the button. */
export function lockRecording(): void {
  if (current) current.isLocked = true;
  if (live.state === "recording") live.state = "locked";
}

/** The button was let go. */
export function releaseRecording(): void {
  if (current) current.isReleased = true;
  if (live.state === "recording" && !current?.outcome) finishRecording("send");
}

/** Turns the devices off. What is kept waits in its room. */
export function finishRecording(outcome: "send" | "keep" | "drop"): void {
  const run = current;
  if (!run) return;
  run.outcome = outcome;
  run.recorder?.stop();
  if (outcome !== "keep" || !run.recorder) leaveRun(run);
}

export async function sendRecording(roomId: string, recording: Recording): Promise<void> {
  const { kind, file, seconds, waveform } = recording;
  const drafts = currentDrafts();
  drafts?.recordings.delete(roomId);
  const longest = kind === "circle" ? MAX_CIRCLE_SECONDS : Infinity;
  const duration = Math.min(Math.max(1, Math.round(seconds)), longest);
  try {
    const send = kind === "voice" ? sendAudio : sendVideoCircle;
    if (await send(roomId, file, { duration, waveform })) return;
  } catch (error) {
    console.error("[recording] not sent:", error); // the database may not be open yet
  }
  drafts?.recordings.set(roomId, recording);
  problem.value = { kind: "unknown" };
}
