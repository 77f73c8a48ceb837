import { useEventListener } from "@vueuse/core";
import type { Ref } from "vue";

interface Remembered {
  time: number;
  volume: number;
  muted: boolean;
}

const MAX_VIDEOS = 200;
/** By media key, the oldest first. */
const remembered = new Map<string, Remembered>();

/**
 * Restores the position of a video when it is shown again, in the conversation or in the viewer. `withSound` also restores
 * its volume. Does not start the video.
 */
export function useRememberedPosition(
  element: Readonly<Ref<HTMLVideoElement | null>>,
  getKey: () => string,
  { withSound }: { withSound: boolean },
): void {
  useEventListener(element, ["timeupdate", "volumechange"], ({ currentTarget }) => {
    const { currentTime: time, readyState, volume, muted } = currentTarget as HTMLVideoElement;
    const key = getKey();
    if (!time && readyState < HTMLMediaElement.HAVE_CURRENT_DATA) return; // fired before the video is loaded
    remembered.delete(key);
    remembered.set(key, { time, volume, muted });
    if (remembered.size > MAX_VIDEOS) remembered.delete(remembered.keys().next().value!);
  });
  useEventListener(element, "loadedmetadata", ({ currentTarget }) => {
    const video = currentTarget as HTMLVideoElement;
    const before = remembered.get(getKey());
    if (!before) return;
    if (before.time < video.duration) video.currentTime = before.time;
    if (withSound) Object.assign(video, { volume: before.volume, muted: before.muted });
  });
}
