import { useElementVisibility, useEventListener, useTimeoutFn } from "@vueuse/core";
import { onScopeDispose, ref, watch, type Ref } from "vue";
import { pauseOthers } from "#shared/lib/media/soloPlayback";
import { videoPositions } from "./videoPositions";

/** "idle": no file is loaded. "ready": the metadata is loaded. */
export type FeedPlayerState = "idle" | "loading" | "ready" | "playing" | "paused" | "error";

const RETRY_DELAYS_MS = [1000, 3000, 6000];
const UNLOAD_DELAY_MS = 10_000;

interface Options {
  videoRef: Readonly<Ref<HTMLVideoElement | null>>;
  /** The element whose visibility controls the video. */
  containerRef: Readonly<Ref<HTMLElement | null>>;
  src: Readonly<Ref<string>>;
  autoplay?: boolean;
  preloadMargin?: string;
  startMuted?: boolean;
  /** Key for remembering the position. Without it, the video always starts at the beginning. */
  persistKey?: string;
  onFatalError?: () => void;
}

/**
 * Plays a video file. It is loaded near the viewport, pauses when it is hidden or another recording plays, is unloaded after a
 * long pause, and is retried after failures.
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
    savePosition();
    state.value = "idle";
    const video = videoRef.value;
    video?.removeAttribute("src");
    video?.load(); // frees the memory
  }

  function savePosition(): void {
    const isKnown = state.value === "playing" || state.value === "paused";
    if (persistKey && isKnown) positions.save(persistKey, currentTime.value, duration.value);
  }

  const unloadTimer = useTimeoutFn(() => state.value === "paused" && unload(), UNLOAD_DELAY_MS, { immediate: false });
  const retryTimer = useTimeoutFn(load, () => RETRY_DELAYS_MS[retries], { immediate: false });

  async function play(): Promise<void> {
    const video = videoRef.value;
    if (!video || !src.value) return;
    retryTimer.stop();
    unloadTimer.stop();
    if (state.value === "idle" || state.value === "error") load();
    pauseOthers(video);
    try {
      await video.play();
    } catch (error) {
      // "AbortError": paused at once. "NotAllowedError": blocked before the first click. A damaged file also fires "error".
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
    const savedPosition = persistKey ? positions.load()[persistKey]?.pos : undefined;
    if (savedPosition) seek(savedPosition);
    if (autoplay && isInView.value) void play();
  });
  on("playing", () => {
    state.value = "playing";
    retries = 0;
  });
  on("pause", () => {
    if (state.value !== "playing") return;
    state.value = "paused";
    savePosition();
    unloadTimer.start();
  });
  on("timeupdate", (video) => (currentTime.value = video.currentTime));
  on("progress", ({ buffered: ranges }) => (buffered.value = ranges.length ? ranges.end(ranges.length - 1) : 0));
  on("ended", () => seek(0));
  on("error", () => {
    state.value = "error";
    if (retries === RETRY_DELAYS_MS.length) return onFatalError?.();
    retryTimer.start();
    retries++;
  });
  useEventListener(document, "visibilitychange", () => document.hidden && savePosition());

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
