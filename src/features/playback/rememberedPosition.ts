import { useEventListener } from "@vueuse/core";
import type { Ref } from "vue";

interface Remembered {
  time: number;
  volume: number;
  muted: boolean;
}

const MAX = 200;
/** By media key; the one that changed last stands last. */
const remembered = new Map<string, Remembered>();

/**
 * A video goes on where it was when it is shown again, in the conversation or large. With `withSound` it is also as loud as
 * it was. It never starts by itself.
 */
export function useRememberedPosition(
  element: Readonly<Ref<HTMLVideoElement | null>>,
  getKey: () => string,
  { withSound }: { withSound: boolean },
): void {
  useEventListener(element, ["timeupdate", "volumechange"], ({ currentTarget }) => {
    const { currentTime: time, readyState, volume, muted } = currentTarget as HTMLVideoElement;
    const key = getKey();
    if (!time && readyState < HTMLMediaElement.HAVE_CURRENT_DATA) return; // it is only about to load
    remembered.delete(key);
    remembered.set(key, { time, volume, muted });
    if (remembered.size > MAX) remembered.delete(remembered.keys().next().value!);
  });
  useEventListener(element, "loadedmetadata", ({ currentTarget }) => {
    const video = currentTarget as HTMLVideoElement;
    const before = remembered.get(getKey());
    if (!before) return;
    if (before.time < video.duration) video.currentTime = before.time;
    if (withSound) Object.assign(video, { volume: before.volume, muted: before.muted });
  });
}
