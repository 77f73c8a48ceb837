import { onScopeDispose, shallowRef, watch } from "vue";
import { generateVideoPoster } from "#shared/lib/media/videoPoster";

/** A still picture of the video at the address, for as long as that is shown. */
export function useVideoPoster(getUrl: () => string | undefined) {
  const poster = shallowRef<string>();
  const release = () => {
    if (poster.value) URL.revokeObjectURL(poster.value);
    poster.value = undefined;
  };
  watch(
    getUrl,
    async (url, _, onCleanup) => {
      let isCurrent = true;
      onCleanup(() => (isCurrent = false));
      release();
      const made = url && (await generateVideoPoster(url));
      if (!made) return;
      if (isCurrent) poster.value = made;
      else URL.revokeObjectURL(made);
    },
    { immediate: true },
  );
  onScopeDispose(release);
  return poster;
}
