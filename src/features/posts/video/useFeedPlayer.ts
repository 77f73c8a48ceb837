import { useElementVisibility, useEventListener, useTimeoutFn } from "@vueuse/core";
import { onScopeDispose, ref, watch, type Ref } from "vue";
import { pauseOthers } from "#shared/lib/media/soloPlayback";
import { videoPositions } from "./videoPositions";

/** "idle": no source is attached. "ready": its length is known. */
export type FeedPlayerState = "idle" | "loading" | "ready" | "playing" | "paused" | "error";

const RETRY_DELAYS_MS = [1000, 3000, 6000];
const RELEASE_AFTER_MS = 10_000;

interface Options {
  videoRef: Readonly<Ref<HTMLVideoElement | null>>;
  /** Watched for whether it is in view. */
  containerRef: Readonly<Ref<HTMLElement | null>>;
  src: Readonly<Ref<string>>;
  autoplay?: boolean;
  preloadMargin?: string;
  startMuted?: boolean;
  /** Without it the video always begins at its start. */
  persistKey?: string;
  onFatalError?: () => void;
}

/**
 * Plays one file. It is loaded when it comes near the screen, pauses out of view or when another one plays, lets go of its
 * data when nobody goes on, and tries again after failures.
 */
export function useFeedPlayer({
  videoRef,
  containerRef,
  src,
  autoplay = false,
  preloadMargin = "200px",
  startMuted = true,
  persistKey,
  onFatalError,
}: Options) {
  const state = ref<FeedPlayerState>("idle");
  const currentTime = ref(0);
  const duration = ref(0);
  const buffered = ref(0);
  const isMuted = ref(startMuted);
  const positions = videoPositions();
  let retries = 0;

  function load(): void {
    const video = videoRef.value;
    if (!video || !src.value) return;
    state.value = "loading";
    video.preload = "metadata";
    video.src = src.value;
  }

  function unload(): void {
    keepPosition();
    state.value = "idle";
    const video = videoRef.value;
    video?.removeAttribute("src");
    video?.load(); // lets go of the data
  }

  function keepPosition(): void {
    const isKnown = state.value === "playing" || state.value === "paused";
    if (persistKey && isKnown) positions.save(persistKey, currentTime.value, duration.value);
  }

  const release = useTimeoutFn(() => state.value === "paused" && unload(), RELEASE_AFTER_MS, { immediate: false });
  const retry = useTimeoutFn(load, () => RETRY_DELAYS_MS[retries], { immediate: false });

  async function play(): Promise<void> {
    const video = videoRef.value;
    if (!video || !src.value) return;
    retry.stop();
    release.stop();
    if (state.value === "idle" || state.value === "error") load();
    pauseOthers(video);
    try {
      await video.play();
    } catch (error) {
      // it was paused at once, or the browser wants a press first; a file that fails says so by an event as well
      const { name, message } = error as DOMException;
      if (name !== "AbortError" && name !== "NotAllowedError") console.warn("[FeedPlayer] play failed:", name, message);
    }
  }

  const pause = () => videoRef.value?.pause();
  const togglePlay = () => (state.value === "playing" ? pause() : void play());
  const toggleMute = () => void (isMuted.value = !isMuted.value);

  function seek(seconds: number): void {
    currentTime.value = Math.min(Math.max(seconds, 0), duration.value);
    if (videoRef.value) videoRef.value.currentTime = currentTime.value;
  }

  const on = (name: keyof HTMLMediaElementEventMap, listener: (video: HTMLVideoElement) => void) =>
    useEventListener(videoRef, name, () => state.value !== "idle" && listener(videoRef.value!));

  on("loadedmetadata", (video) => {
    duration.value = video.duration;
    state.value = "ready";
    const left = persistKey ? positions.load()[persistKey]?.pos : undefined;
    if (left) seek(left);
    if (autoplay && isInView.value) void play();
  });
  on("playing", () => {
    state.value = "playing";
    retries = 0;
  });
  on("pause", () => {
    if (state.value !== "playing") return;
    state.value = "paused";
    keepPosition();
    release.start();
  });
  on("timeupdate", (video) => (currentTime.value = video.currentTime));
  on("progress", ({ buffered: ranges }) => (buffered.value = ranges.length ? ranges.end(ranges.length - 1) : 0));
  on("ended", () => seek(0));
  on("error", () => {
    state.value = "error";
    if (retries === RETRY_DELAYS_MS.length) return onFatalError?.();
    retry.start();
    retries++;
  });
  useEventListener(document, "visibilitychange", () => document.hidden && keepPosition());

  const isNear = useElementVisibility(containerRef, { rootMargin: preloadMargin });
  const isInView = useElementVisibility(containerRef, { threshold: 0.5 });
  watch([isNear, src], () => isNear.value && state.value === "idle" && load());
  watch(isInView, (inView) => {
    if (!inView && state.value === "playing") pause();
    if (inView && autoplay && state.value === "ready") void play();
  });
  watch(
    [videoRef, isMuted],
    ([video, muted]) => {
      if (video) video.muted = muted;
    },
    { flush: "post" },
  );
  onScopeDispose(unload);

  return { state, currentTime, duration, buffered, isMuted, play, pause, togglePlay, toggleMute, seek };
}
