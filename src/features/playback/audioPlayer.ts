/**
 * The player of voice messages, which plays one at a time. It always uses the same audio element: browsers allow an element
 * that was started by a tap to play the next message automatically.
 */
import { readonly, shallowReactive } from "vue";
import { pauseOthers } from "#shared/lib/media/soloPlayback";
import { Timers } from "#shared/lib/async/timers";
import { playErrorOf, type PlayError } from "./playError";
import { unlockSound } from "./unlockSound";

export interface PlayRequest {
  /** The message's media key. */
  messageId: string;
  roomId: string;
  /** URL of the decrypted recording. */
  objectUrl: string;
  /** Seconds; 0 when unknown. */
  duration: number;
}

type AudioPlayerState = "idle" | "loading" | "playing" | "paused" | "ended" | "failed";
/** "refused": the browser plays only after a tap. */
type Failure = "refused" | PlayError;

const RATES = [1, 1.5, 2];
const LOADING_TIMEOUT_MS = 8000;
const MAX_EXTENSIONS = 2;

const IDLE = {
  state: "idle" as AudioPlayerState,
  failure: undefined as Failure | undefined,
  currentMessageId: undefined as string | undefined,
  currentRoomId: undefined as string | undefined,
  currentTime: 0,
  duration: 0,
};
const player = shallowReactive({ ...IDLE, playbackRate: 1 });

let element: HTMLAudioElement | undefined;
let onEnded: ((messageId: string, roomId: string) => void) | undefined;
const timers = new Timers();

function createElement(): HTMLAudioElement {
  const audio = new Audio();
  audio.addEventListener("play", () => pauseOthers(audio));
  audio.addEventListener("playing", () => {
    timers.clearAll();
    player.state = "playing";
  });
  audio.addEventListener("pause", () => {
    if (!audio.ended) player.state = "paused";
  });
  audio.addEventListener("timeupdate", () => {
    if (player.state !== "ended") player.currentTime = audio.currentTime;
  });
  audio.addEventListener("loadedmetadata", () => {
    if (player.state === "loading") watchLoading();
    if (Number.isFinite(audio.duration) && audio.duration > 0) player.duration = audio.duration;
  });
  audio.addEventListener("ended", () => {
    player.state = "ended";
    player.currentTime = 0;
    onEnded?.(player.currentMessageId!, player.currentRoomId!);
  });
  audio.addEventListener("error", () => {
    console.error("[audio] playback error:", audio.error?.code, audio.error?.message);
    fail(playErrorOf(audio));
  });
  return audio;
}

function fail(failure: Failure): void {
  timers.clearAll();
  player.state = "failed";
  player.failure = failure;
}

/** Detects phones that neither play nor fire an event. */
function watchLoading(extensions = 0): void {
  timers.start("loading", LOADING_TIMEOUT_MS, () => {
    const { readyState, networkState } = element!;
    const isLoading = readyState >= HTMLMediaElement.HAVE_METADATA || networkState === HTMLMediaElement.NETWORK_LOADING;
    if (isLoading && extensions < MAX_EXTENSIONS) return watchLoading(extensions + 1);
    console.error(`[audio] watchdog: loading stalled (no progress), marking failed (msg=${player.currentMessageId})`);
    fail("damaged");
    unload();
  });
}

/** Unloads the recording, which also drops its pending events. */
function unload(): void {
  element?.removeAttribute("src");
  element?.load();
}

/** Must be called in the handler of the tap. Resumes a paused message. */
async function play({ messageId, roomId, objectUrl, duration }: PlayRequest): Promise<void> {
  unlockSound();
  const audio = (element ??= createElement());
  const isResumed = player.currentMessageId === messageId && ["paused", "ended"].includes(player.state);
  if (!isResumed) {
    stop();
    Object.assign(player, { state: "loading", currentMessageId: messageId, currentRoomId: roomId, duration });
    audio.defaultPlaybackRate = player.playbackRate; // applies to the new source
    audio.src = objectUrl;
    watchLoading();
  }
  try {
    await audio.play();
  } catch (error) {
    const isStale = (error as Error).name === "AbortError"; // paused meanwhile, or another message was started
    if (isStale || player.state === "failed" || player.currentMessageId !== messageId) return;
    console.error("[audio] play() rejected:", error);
    if (!isResumed) fail("refused");
  }
}

const pause = () => element?.pause();

function stop(): void {
  timers.clearAll();
  unload();
  Object.assign(player, IDLE);
}

function seek(seconds: number): void {
  if (!element) return;
  element.currentTime = Math.max(0, Math.min(seconds, player.duration));
  player.currentTime = element.currentTime;
}

function cycleSpeed(): void {
  player.playbackRate = RATES[(RATES.indexOf(player.playbackRate) + 1) % RATES.length];
  if (!element) return;
  element.playbackRate = player.playbackRate;
  element.defaultPlaybackRate = player.playbackRate;
}

export const useAudioPlayer = () => ({
  player: readonly(player),
  play,
  pause,
  stop,
  seek,
  cycleSpeed,
  /** Called at the end of each message. */
  setOnEnded: (hook: typeof onEnded) => void (onEnded = hook),
});
